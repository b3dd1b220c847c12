import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { type PendingTask, PendingTaskQuery } from '@core/records';
import { UserState } from '@core/state/user-state';
import {
  getUndecryptedMessages,
  getUnprocessedMessages,
  isHistoryUnwanted,
  isLastLoginOld,
  noteMissedMessage,
  setHistoryUnwanted,
  setUnprocessedMessages,
} from '@core/device/stored-keys';
import { DbOperationService } from '@db/db-operation.service';
import { messageIdOf } from '@relay/connection/publication-rules';
import { AccountDialogs } from '../dialogs/account-dialogs.service';

const QUESTION = 'Some data failed to be processed last time, do you want to sync them from your phone?';

/** After messages were lost on this device, lets the user drop the local history and have it come from the phone again. */
@Injectable({ providedIn: 'root' })
export class Resynchronisation {
  private readonly dialogs = inject(AccountDialogs);
  private readonly db = inject(DbOperationService);
  private readonly conversations = inject(ConversationListModel);
  private readonly users = inject(UserState);

  private hasLosses = false;

  /**
   * Asks only when something was lost; "No" leaves the question to the next start. After a "Yes" the page has to start anew.
   * Nothing may wait for the answer, since nobody may be there to give it.
   */
  async offer(): Promise<boolean> {
    const isWanted = this.hasLosses && (await this.dialogs.confirm(QUESTION, { id: 'logout-confirmation' }));
    if (isWanted) setHistoryUnwanted(true);
    return isWanted;
  }

  /** Belongs before the relay is reached: that ends an absence, and what is missed from then on may still come from the phone. */
  async carryOut(): Promise<void> {
    if (isLastLoginOld()) noteMissedMessage();
    this.hasLosses = !isHistoryUnwanted() && getUnprocessedMessages() + getUndecryptedMessages() > 0;
    if (!isHistoryUnwanted()) return;
    await this.clearHistory();
    setUnprocessedMessages(0);
    setHistoryUnwanted(false);
  }

  /** Messages that have not left yet stay, since the phone cannot give them back. */
  private async clearHistory(): Promise<void> {
    const { messageTable, messageStatusTable, conversationTable, pendingTaskTable } = this.db;
    const tasks = await pendingTaskTable.getAllPendingTask();
    const { pendingMsgPublish, chatDeletion, newGroup, newMembers } = PendingTaskQuery;
    const isPublication = (task: PendingTask) => task.query === pendingMsgPublish;
    const isOrder = ({ query }: PendingTask) => [pendingMsgPublish, chatDeletion, newGroup, newMembers].includes(query);
    const unsentIds = [...new Set(tasks.filter(isPublication).map(messageIdOf))];
    const ownLinkId = this.users.getCurrentUserLinkId();
    const uploads = await messageTable.getUnfinishedUploads();

    this.conversations.clear();
    await Promise.all([
      conversationTable.clear(),
      pendingTaskTable.bulkDelete(tasks.filter((task) => !isOrder(task)).map(({ id }) => id)),
      messageTable.beginAnew([...unsentIds, ...uploads.map(({ messageId }) => messageId)]),
      messageStatusTable.clearBut(unsentIds.map((id) => `${id}_${ownLinkId}`)),
    ]);
  }
}
