import { inject, Injectable } from '@angular/core';
import { type PendingTask, PendingTaskQuery } from '@core/records';
import { UserState } from '@core/state/user-state';
import { isLastLoginOld } from '@core/device/stored-keys';
import { DbOperationService } from '@db/db-operation.service';
import { isDeparture, messageIdOf } from '@relay/connection/publication-rules';
import { KeyboardOwner } from '@ui/keyboard';
import { AccountDialogs } from '../dialogs/account-dialogs.service';

const QUESTION = 'Some data failed to be processed last time, do you want to sync them from your phone?';

/** After messages were lost on this device, lets the user drop the local history and have it come from the phone again. */
@Injectable({ providedIn: 'root' })
export class Resynchronisation {
  private readonly dialogs = inject(AccountDialogs);
  private readonly db = inject(DbOperationService);
  private readonly users = inject(UserState);
  private readonly keyboard = inject(KeyboardOwner);

  private hasLosses = false;

  /**
   * Asks only when something was lost; "No" leaves the question to the next start, and so does a full disk. After a "Yes" the page has
   * to start anew.
   * Nothing may wait for the answer, since nobody may be there to give it.
   */
  async offer(): Promise<boolean> {
    if (!this.hasLosses) return false;
    await this.keyboard.pause();
    if (!(await this.dialogs.confirm(QUESTION, { id: 'logout-confirmation' }))) return false;
    const noting = this.db.versionTable.noteHoldings({ isHistoryUnwanted: true });
    return noting.then(
      () => true,
      () => false,
    );
  }

  /**
   * For messages that nobody can name: from the next start on the question is asked. What the phone calls people and whom one has
   * blocked or muted may have been missed as well, and is asked for whatever the answer.
   */
  noteMissedMessages(): Promise<void> {
    return this.db.versionTable.noteHoldings({ hasMissedMessages: true, hasContacts: false });
  }

  /** Belongs before the relay is reached: that ends an absence, and what is missed from then on may still come from the phone. */
  async carryOut(): Promise<void> {
    if (this.db.holdings().isHistoryUnwanted) return this.clearHistory();
    if (isLastLoginOld(await this.db.versionTable.getHeldSince())) await this.noteMissedMessages();
    this.hasLosses = !!this.db.holdings().hasMissedMessages;
    if (!this.db.holdings().hasContacts) await this.awaitPreferences();
  }

  /** Only while no conversation is in memory, since its next message would write the row back. */
  private async awaitPreferences(): Promise<void> {
    const { conversationTable } = this.db;
    const chats = (await conversationTable.getAllConversation()).filter(({ type }) => type === 'oneToOne');
    await conversationTable.bulkPut(chats.map((chat) => ({ ...chat, awaitsPreferences: true })));
  }

  /** Messages that have not left yet stay, since the phone cannot give them back. */
  private async clearHistory(): Promise<void> {
    const { messageTable, pendingTaskTable, versionTable } = this.db;
    const tasks = await pendingTaskTable.getAllPendingTask();
    const { chatDeletion, newGroup, newMembers } = PendingTaskQuery;
    const isOrder = (task: PendingTask) => isDeparture(task) || [chatDeletion, newGroup, newMembers].includes(task.query);
    const publishedIds = [...new Set(tasks.filter(isDeparture).map(messageIdOf))];
    const uploads = await messageTable.getUnfinishedUploads();

    await messageTable.beginAnew({
      messageIds: [...publishedIds, ...uploads.map(({ messageId }) => messageId)],
      statusIds: publishedIds.map((id) => `${id}_${this.users.getCurrentUserLinkId()}`),
      taskIds: tasks.filter(isOrder).map(({ id }) => id),
    });
    await versionTable.readHoldings();
  }
}
