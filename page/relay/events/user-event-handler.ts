import { inject, Injectable } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { LoggerService } from '@core/logging/logger.service';
import {
  blockText,
  ContactType,
  EventActionType,
  type EventData,
  type EventPayload,
  getUserInformationFromUserObject,
  hasValue,
  type PhoneContact,
  updateUserInfo,
  type User,
} from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { ContactDirectory, Directory } from '../directory';
import { SignalManagerService } from '../encryption/signal-manager.service';
import { ConversationRows } from '../conversation-rows';
import { ConversationPreferences } from '../conversations/conversation-preferences';
import { ConversationService } from '../conversations/conversation.service';
import { MessageInfoService } from '../receipts/message-info.service';
import { retry } from '../retry';
import { SystemMessages } from './system-messages';

/** Follows changes of people, of the phone's address book, and of the user's preferences for a conversation. */
@Injectable({ providedIn: 'root' })
export class UserEventHandler {
  private readonly db = inject(DbOperationService);
  private readonly dataShareService = inject(DataShareService);
  private readonly users = inject(UserState);
  private readonly conversations = inject(ConversationListModel);
  private readonly conversationService = inject(ConversationService);
  private readonly conversationRows = inject(ConversationRows);
  private readonly messageInfoService = inject(MessageInfoService);
  private readonly directory = inject(Directory);
  private readonly contacts = inject(ContactDirectory);
  private readonly preferences = inject(ConversationPreferences);
  private readonly systemMessages = inject(SystemMessages);
  private readonly signalManager = inject(SignalManagerService);
  private readonly loggerService = inject(LoggerService);

  /** Only what the same device writes next waits for its new record, which is fetched twice at most for a hundred changes. */
  async processUserUpdate({ user_id: userId, action_type: action }: EventData): Promise<void> {
    if (!userId) return;
    await this.signalManager.markOutdated(userId);
    if (action === EventActionType.userDelete) await this.directory.removeUser(userId);
    else if (!action) void this.signalManager.renewKeys(userId, () => this.renew(userId));
  }

  async processConversationPreferencePayload(event: EventPayload, targetId: string, targetType: 'user' | 'group'): Promise<void> {
    const conversation = await this.conversationService.getConversation(targetId, targetType === 'group');
    if (!conversation) return;
    const { prefs } = event.data;
    await this.preferences.renew(conversation, prefs);
    this.dataShareService.convoChange.next(conversation.id);
    this.messageInfoService.emitUnreadCountChange(conversation.id);
    if (targetType === 'group') return;

    const user = await this.directory.getUserDetails(conversation.id);
    const { blocked, muted } = conversation.preferences;
    await this.updatePerson(conversation.id, () => ({ blocked, muted }));
    if (hasValue(prefs, 'blocked'))
      await this.systemMessages.write(event, [blockText(user?.fullName, !!prefs!.blocked)], { conversationId: conversation.id });
  }

  /** A contact was added, renamed or removed on the phone. */
  async processUsersPayloadOnUserChange({ id, fullName, phone, hasInContact }: PhoneContact): Promise<void> {
    const isContact = hasInContact ? 1 : 0;
    if (this.users.hasInUserState(id)) {
      await this.updatePerson(id, (user) => ({
        hasInContact: isContact,
        contactType: isContact ? ContactType.contact : ContactType.groupUser,
        fullName: isContact ? fullName : user.serverName,
        phone,
      }));
    } else {
      const fields = { id, fullName, phone, hasInContact: isContact, contactType: ContactType.contact } as const;
      await this.store(getUserInformationFromUserObject(fields));
      void retry(
        () => this.contacts.getContactsFromService(),
        (error) => this.loggerService.warn('UserEventHandler: contacts not fetched yet', error),
      );
    }
    const conversation = this.conversations.getConversationById(id);
    const name = this.users.getUserFromState(id)?.fullName;
    if (conversation && name && conversation.name !== name)
      await this.save(conversation.initOrUpdate({ id, name, fullName: name }));
  }

  /** Also how a new device becomes a recipient: its record is fetched with the keys to start a session. */
  private async renew(userId: string): Promise<void> {
    const user = await this.directory.fetchUser(userId, true);
    const conversation = user && this.conversations.getConversationById(user.linkId);
    if (!conversation) return;
    // The record under the link id is the one that carries the address book's name.
    const name = (this.users.getUserFromState(user.linkId) ?? user).fullName ?? undefined;
    await this.save(conversation.initOrUpdate({ id: user.linkId, name, fullName: name, avatar: user.photo ?? '' }));
  }

  private async updatePerson(linkId: string, changesFor: (user: User) => Partial<User>): Promise<void> {
    const registrations = this.users.getLinkedUserIds(linkId).flatMap((id) => this.users.getUserFromState(id) ?? []);
    const updated = registrations.map((user) => updateUserInfo(user, changesFor(user)));
    await Promise.all(updated.filter((user) => !registrations.includes(user)).map((user) => this.store(user)));
  }

  private async store(user: User): Promise<void> {
    this.users.setOrUpdateUserInState(user.id, user, false);
    await this.db.userTable.save(user);
  }

  private async save(conversation: Conversation): Promise<void> {
    await this.conversationRows.save(conversation);
    this.dataShareService.convoChange.next(conversation.id);
  }
}
