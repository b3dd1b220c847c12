import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { LoggerService } from '@core/logging/logger.service';
import { type RestUser, updateUserInfo, type User, WEB_USER_ROLE } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { ConversationRows } from '@relay/conversation-rows';
import { SignalManagerService } from '@relay/encryption/signal-manager.service';
import { hasDeviceChanged, profileOf, userFromAnswer } from './user-mapping';

/** More rows than one person has are written in one go, which the table does not announce. */
const MOST_ANNOUNCED_ROWS = 10;

/** Keeps the users in memory and their stored rows in step with what the back end and the phone say. */
@Injectable({ providedIn: 'root' })
export class UserRecords {
  private readonly dataShare = inject(DataShareService);
  private readonly users = inject(UserState);
  private readonly conversations = inject(ConversationListModel);
  private readonly db = inject(DbOperationService);
  private readonly conversationRows = inject(ConversationRows);
  private readonly signalManager = inject(SignalManagerService);
  private readonly logger = inject(LoggerService);

  /** Takes in records of the back end and gives the users made of them. Guests of web meetings are left out. */
  async takeAnswers(answers: RestUser[], sharePreKey: boolean): Promise<User[]> {
    const devices = answers.filter(({ user_role }) => user_role !== WEB_USER_ROLE);
    await Promise.all(devices.map((answer) => this.dropOutdatedSession(answer)));

    const changed = new Map<string, User>();
    const users = devices.map((answer) => this.take(answer, sharePreKey, changed));
    await this.save([...changed.values()]);
    return users;
  }

  /** Changes every registration of each of these people, given by link id. */
  async updatePeople(changes: [string, Partial<User>][]): Promise<void> {
    await this.save(changes.flatMap(([linkId, fields]) => this.updateRegistrations(linkId, fields)));
  }

  /** From then on the registration gets no copy of any message. */
  async remove(userId: string): Promise<void> {
    const held = this.users.getUserFromState(userId);
    this.users.removeUserFromState(userId);
    if (held?.device_id) await this.signalManager.removeSessionFromUser(userId, held.device_id, held);
    try {
      await this.db.userTable.deleteById(userId);
      this.dataShare.userDeleted$.next({ isUserDeleted: true, userId });
    } catch (error) {
      this.logger.error('UserService:- error in removing deleted users from db', error);
    }
  }

  private async dropOutdatedSession(answer: RestUser): Promise<void> {
    const held = this.users.getUserFromState(answer.user_id);
    if (!held?.device_id || !hasDeviceChanged(held, answer)) return;
    this.logger.log('Signal:- device changed, removing session of userId', held.id, held.device_id, answer.device_id);
    await this.signalManager.removeSessionFromUser(held.id, held.device_id, held);
  }

  private take(answer: RestUser, sharePreKey: boolean, changed: Map<string, User>): User {
    const registration = this.users.getUserFromState(answer.user_id);
    const person = this.users.getUserFromState(answer.link_id);
    const isOwnAccount = answer.link_id === this.users.getCurrentUserLinkId();
    const user = userFromAnswer(answer, { registration, person, isOwnAccount }, sharePreKey);

    if (isOwnAccount) this.users.updateUserMobileDeviceAvailability([answer]);
    // The others first: storing a desktop's record updates its person's in memory, whose row would then seem unchanged.
    for (const other of this.updateRegistrations(user.linkId, profileOf(user))) changed.set(other.id, other);
    this.users.setOrUpdateUserInState(user.id, user);
    changed.set(user.id, user);
    this.clearDeletedMark(user.linkId);
    return user;
  }

  /** Gives the records that changed. */
  private updateRegistrations(linkId: string, fields: Partial<User>): User[] {
    return this.users.getLinkedUserIds(linkId).flatMap((id) => {
      const held = this.users.getUserFromState(id);
      const user = held && updateUserInfo(held, fields);
      if (!user || user === held) return [];
      this.users.setOrUpdateUserInState(id, user, false);
      return [user];
    });
  }

  private clearDeletedMark(linkId: string): void {
    const conversation = this.conversations.getConversationById(linkId);
    if (!conversation?.isUserDeleted) return;
    conversation.isUserDeleted = false;
    void this.conversationRows.save(conversation);
    this.dataShare.userDeleted$.next({ isUserDeleted: false, userId: linkId });
  }

  /** Memory holds the users by then, so a failed write costs only another look-up after the next start. */
  private async save(users: User[]): Promise<void> {
    try {
      if (users.length > MOST_ANNOUNCED_ROWS) await this.db.userTable.bulkPut(users);
      else await Promise.all(users.map((user) => this.db.userTable.save(user)));
    } catch (error) {
      this.logger.error('UserService: Error occurred at the time of saving user in db: ', error);
    }
  }
}
