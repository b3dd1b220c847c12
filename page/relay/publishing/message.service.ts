import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { LoggerService } from '@core/logging/logger.service';
import { convertHtmlEntitiesToChars } from '@core/messages/plain-text';
import {
  MessageStatus,
  parseContentAndQuoteJson,
  parseMqttTopic,
  type PendingDeparture,
  type PendingPublication,
  PendingTaskQuery,
  quoteOf,
  type RelayJson,
  updatePayloadBeforePublishing,
} from '@core/records';
import { ClosingWork } from '@core/state/closing-work';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { MqttConnectorService } from '../connection/mqtt-connector.service';
import { InboxQueue } from '../encryption/inbox-queue';
import { GroupDepartures } from './group-departures';
import { GroupMessages } from './group-messages';
import { type CopyOutcome, SequentialTaskService } from './sequential-task.service';
import { ConversationService } from '../conversations/conversation.service';
import { MessageInfoService } from '../receipts/message-info.service';
import { MAX_RECORD_LENGTH } from '../record-shape';
import { PendingTasks } from '../connection/pending-tasks';
import { type Addressee, showsTick, tasksFor } from '../connection/publication-rules';

/** What each copy adds to the record, in characters. */
const ROOM_FOR_ADDRESS = 5000;

/** No reader would take it, though the relay does. */
export class MessageTooLongError extends Error {}

/** The one path by which a message leaves: in the clear to a large group's topic, else as an encrypted copy for each device. */
@Injectable({ providedIn: 'root' })
export class MessageService {
  private readonly connector = inject(MqttConnectorService);
  private readonly departures = inject(GroupDepartures);
  private readonly groupMessages = inject(GroupMessages);
  private readonly sequentialTaskService = inject(SequentialTaskService);
  private readonly inboxQueue = inject(InboxQueue);
  private readonly messageTable = inject(DbOperationService).messageTable;
  private readonly pendingTasks = inject(PendingTasks);
  private readonly conversations = inject(ConversationListModel);
  private readonly conversationService = inject(ConversationService);
  private readonly messageInfoService = inject(MessageInfoService);
  private readonly users = inject(UserState);
  private readonly closingWork = inject(ClosingWork);
  private readonly logger = inject(LoggerService);

  /** To be saved before the message is published. */
  tasksOf(record: RelayJson, conversation: Addressee): PendingDeparture[] {
    const { length } = JSON.stringify(updatePayloadBeforePublishing(record));
    if (length > MAX_RECORD_LENGTH - ROOM_FOR_ADDRESS)
      throw new MessageTooLongError(`${record.messageId} has ${length} characters`);
    return tasksFor(record, conversation, this.users);
  }

  /** For stored tasks in the caller's hand. An earlier run that left them may have ended before the list knew of the message. */
  publish(record: RelayJson, tasks: readonly PendingDeparture[]): void {
    this.logger.info(`MessageSending:- ${record.messageId} goes out in ${tasks.length} tasks`);
    void this.closingWork.holdBriefly(this.carryOut(record, tasks));
    if (quoteOf(record).deleteChat) return;
    void this.conversationService.constructLastMessageForConversation(parseContentAndQuoteJson(record), record.conversationRefId);
  }

  /** Settles each of the tasks. A message with nobody to go to is sent. */
  private async carryOut(record: RelayJson, tasks: readonly PendingDeparture[]): Promise<void> {
    const outcomes = await Promise.all(tasks.map((task) => this.carryOutTask(record, task)));
    if (outcomes.every((outcome) => outcome === 'noRecipient')) await this.markAsSent(record);
  }

  private async carryOutTask(record: RelayJson, task: PendingDeparture): Promise<CopyOutcome> {
    const outcome = await (task.query === PendingTaskQuery.groupMessage
      ? this.groupMessages.send(this.toWireForm(record, task.groupId), task, () => this.markAsSent(record))
      : this.send(record, task));
    // The tick and the place come first: once the last task is gone, nothing would set them any more.
    if (outcome === 'confirmed') await this.markAsSent(record);
    if (outcome === 'failed') this.pendingTasks.leave([task]);
    else await this.pendingTasks.finish([task]);
    return outcome;
  }

  private async send(record: RelayJson, task: PendingPublication): Promise<CopyOutcome> {
    const { id, groupId = '', threadId } = task.threadInfo;
    const relayJson = this.toWireForm(record, groupId || threadId || id);
    const withdrawn = this.pendingTasks.withdrawalOf(task);
    if (task.encrypted) {
      return this.sequentialTaskService.addSignalEncryptionJobToTaskQueue({ userId: id, relayJson, groupId, withdrawn });
    }
    await this.departures.untilFilled(id);
    const isConfirmed = await this.connector.publishToPersistentClient(parseMqttTopic('ginbox', id), relayJson, withdrawn);
    return isConfirmed ? 'confirmed' : 'failed';
  }

  private toWireForm(record: RelayJson, conversationId: string): RelayJson {
    const { threadId, threadTitle } = record;
    return {
      ...updatePayloadBeforePublishing(record),
      fromLinkId: this.users.getCurrentUserLinkId(),
      receivers: [conversationId],
      ...(threadId && { messageThreadId: threadId }),
      ...(threadTitle && { threadTitle: convertHtmlEntitiesToChars(threadTitle) }),
    };
  }

  /** Only after all that the relay had for this conversation before it took the message. */
  private async settlePlace(record: RelayJson): Promise<void> {
    const { messageId, conversationRefId } = record;
    await this.inboxQueue.idle(conversationRefId);
    const conversation = this.conversations.getConversationById(conversationRefId);
    // The relay takes a message also from somebody who was removed while cut off, but nobody else does.
    if (conversation?.type === 'group' && !conversation.isMemberOfGroup(this.users.getCurrentUserLinkId()))
      return this.messageInfoService.markAsUnsent(record);
    const moved = await this.messageTable.settlePlace(messageId);
    if (moved) await this.conversationService.constructLastMessageForConversation(moved, moved.conversationRefId);
  }

  private async markAsSent(record: RelayJson): Promise<void> {
    const { messageStatusAlreadyUpdated } = this.connector;
    if (!showsTick(record) || messageStatusAlreadyUpdated.has(record.messageId)) return;
    messageStatusAlreadyUpdated.add(record.messageId);
    try {
      await this.messageInfoService.saveOwnMessageStatus(record, MessageStatus.sent);
      await this.settlePlace(record);
    } catch (error) {
      messageStatusAlreadyUpdated.delete(record.messageId);
      this.logger.error(`MessageSending:- ${record.messageId} could not be marked as sent`, error);
    }
  }
}
