import { inject, Injectable } from '@angular/core';
import { ChatThreadState } from '@chat-thread/core';
import { ThreadNavigation } from '@chat-thread/navigation';
import type { Conversation } from '@core/conversations/conversation';
import { LoggerService } from '@core/logging/logger.service';
import { isThreadAttachmentMessage, isTombstone, isUploadUnfinished, quoteOf, QuoteType, type RelayJson } from '@core/records';
import { ClosingWork } from '@core/state/closing-work';
import { DbOperationService } from '@db/db-operation.service';
import { UploadQueue } from '@media';
import { MessageDeletionService } from '@relay/incoming/message-deletion.service';
import { OutgoingMessages } from '@relay/outgoing/outgoing-messages';
import { Overlays, Toasts } from '@ui/overlays';
import { type ChatDeleteChoice, ChatDeleteModalComponent } from '@message-actions/conversation-menu';

/** Deletes a message of the column. */
@Injectable()
export class MessageDeletion {
  private readonly state = inject(ChatThreadState);
  private readonly navigation = inject(ThreadNavigation);
  private readonly outgoing = inject(OutgoingMessages);
  private readonly deletionService = inject(MessageDeletionService);
  private readonly uploads = inject(UploadQueue);
  private readonly messageTable = inject(DbOperationService).messageTable;
  private readonly threadTable = inject(DbOperationService).threadTable;
  private readonly closingWork = inject(ClosingWork);
  private readonly overlays = inject(Overlays);
  private readonly toasts = inject(Toasts);
  private readonly loggerService = inject(LoggerService);

  /** For everyone, after asking. A message that never left this device just goes. */
  async deleteMessage(message: RelayJson): Promise<void> {
    const conversation = this.state.currentSelectedConversation();
    if (hasNeverLeft(message)) return this.deleteMessages([message], conversation, false);
    const choice = await this.showDeleteMessageConfirmationModal(await this.haveAttachments([message]));
    if (choice) await this.deleteMessages([message], conversation, choice.includeAttachments);
  }

  /** For everyone and without asking; attachments go whoever attached them. A failure ends it, and is said. */
  async deleteMessages(messages: readonly RelayJson[], conversation: Conversation, includeAttachments: boolean): Promise<void> {
    try {
      await this.closingWork.hold(this.deleteAll(messages, conversation, includeAttachments));
      // For everybody else the replies stay open below "Message was deleted".
      if (messages.some(({ messageId }) => this.state.isCurrentThreadRootMessage(messageId))) this.navigation.closeThread();
    } catch (error) {
      this.loggerService.error(`ChatThread: deleting in ${conversation.id} failed`, error);
      this.toasts.presentToast('Could not delete the message');
    }
  }

  private async deleteAll(
    messages: readonly RelayJson[],
    conversation: Conversation,
    includeAttachments: boolean,
  ): Promise<void> {
    const attachments = includeAttachments ? await this.attachmentsOf(messages) : [];
    const sent: RelayJson[] = [];
    for (const message of [...messages, ...attachments]) if (!(await this.discardUnsent(message))) sent.push(message);
    if (sent.length > 0) await this.outgoing.deleteMessages(conversation, sent);
  }

  /** Those that could not be forwarded count too, such as one whose file is still going up. */
  async haveAttachments(messages: readonly RelayJson[]): Promise<boolean> {
    return (await this.attachmentsOf(messages)).length > 0;
  }

  /** Theirs as well: an attached note can have some in turn. `known` ends the circles which a peer can make of its records. */
  private async attachmentsOf(messages: readonly RelayJson[], known = new Set<string>()): Promise<RelayJson[]> {
    const ids = new Set(messages.map(({ messageId }) => messageId));
    if (ids.size === 0) return [];
    for (const id of ids) known.add(id);
    const replies = await this.threadTable.getMessageThreadBySrcMsgIds([...ids]);
    const attached = replies
      .filter((reply) => ids.has(reply.threadId ?? '') && isThreadAttachmentMessage(reply) && !isTombstone(reply))
      .filter(({ messageId }) => !known.has(messageId));
    return [...attached, ...(await this.attachmentsOf(attached, known))];
  }

  /** Undefined unless the answer is yes. */
  private async showDeleteMessageConfirmationModal(showIncludeAttachmentsOption: boolean): Promise<ChatDeleteChoice | undefined> {
    const title = 'Are you sure you want to delete this message? ';
    const dialog = this.overlays.open<ChatDeleteChoice>(ChatDeleteModalComponent, {
      id: 'delete-msg-confirmation',
      ariaLabel: title,
      inputs: { title, showIncludeAttachmentsOption },
    });
    const { role, data } = await dialog.didDismiss;
    return role === 'Yes' ? data : undefined;
  }

  /** Stops its upload. False for a message that others have, if only since this very moment. */
  private async discardUnsent(message: RelayJson): Promise<boolean> {
    const { messageId } = message;
    if (!isUploadUnfinished(message)) return false;
    await this.uploads.cancelUpload(messageId);
    if (!hasNeverLeft((await this.messageTable.getById(messageId)) ?? message)) return false;
    await this.deletionService.deleteSingleMessage(messageId);
    return true;
  }
}

/** Of an edit whose new file is not up yet, others have the former version. */
function hasNeverLeft(message: RelayJson): boolean {
  return isUploadUnfinished(message) && quoteOf(message).quoteType !== QuoteType.edited;
}
