import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { banOutline, closeCircleOutline, removeCircleOutline, timeOutline } from 'ionicons/icons';
import type { Conversation } from '@core/conversations/conversation';
import { isTombstone, MessageLayout, quoteOf, type RelayJson } from '@core/records';
import { isOfDeletedMessage } from '@db/db-errors';
import { DbOperationService } from '@db/db-operation.service';
import { Toasts } from '@ui/overlays';
import { MessageForwardService } from '@message-actions/forwarding';
import { labelOfTarget } from './drag-captions';
import { DragOverlay } from './drag-overlay';
import type { DropPoint, ForwardTarget, MessageTarget } from './drag-records';

type Target = ForwardTarget | MessageTarget;

const TEXTS = {
  forward: {
    refused: 'Forwarding not allowed',
    why: 'You cannot forward to this conversation',
    failed: 'Forward failed',
    nothing: 'Nothing forwarded',
    done: 'forwarded',
  },
  attach: {
    refused: 'Attach not allowed',
    why: 'You cannot attach to this conversation',
    failed: 'Attach failed',
    nothing: 'Nothing attached',
    done: 'attached',
  },
  reply: {
    refused: 'Reply not allowed',
    why: 'You cannot reply in this conversation',
    failed: 'Reply failed',
    nothing: 'Nothing replied',
    done: 'sent',
  },
};

/** Copies dropped messages to their target, after asking. Each column has its own, which does one such thing at a time. */
@Injectable()
export class DropActions {
  private readonly messageForwardService = inject(MessageForwardService);
  private readonly overlay = inject(DragOverlay);
  private readonly conversations = inject(ConversationListModel);
  private readonly messageTable = inject(DbOperationService).messageTable;
  private readonly toasts = inject(Toasts);

  private dragForwardInFlight = false;

  /**
   * Tells whether the person confirmed, once all is done; `onConfirmed` hears of it at once. Whatever goes wrong is said to them.
   * `signal` withdraws the question.
   */
  async copy(
    messages: readonly RelayJson[],
    target: Target,
    at: DropPoint,
    { signal, onConfirmed }: { signal?: AbortSignal; onConfirmed?: () => void } = {},
  ): Promise<boolean> {
    if (!this.admit(target, at)) return false;
    const includeAttachmentsLabel = (await this.haveAttachments(messages)) ? 'Include attachments' : undefined;
    const answer = await this.overlay.ask(
      { at, mode: target.mode, text: `${labelOfTarget(target)}?`, includeAttachmentsLabel },
      signal,
    );
    if (!answer) return false;

    const chosen = answer.mode === 'reply' && target.mode === 'attach' ? { ...target, mode: answer.mode } : target;
    const conversation = this.admit(chosen, at);
    if (!conversation) return false;
    onConfirmed?.();
    this.dragForwardInFlight = true;
    try {
      await this.publish(messages, chosen, conversation, answer.includeAttachments);
    } catch {
      this.refuse({ text: TEXTS[chosen.mode].failed, icon: closeCircleOutline }, at, TEXTS[chosen.mode].failed);
    } finally {
      this.dragForwardInFlight = false;
    }
    return true;
  }

  /** Says no at the place of the drop, and why in a toast. */
  refuse(caption: { text: string; icon?: string }, at: DropPoint, why?: string): void {
    this.overlay.showDragForwardConfirmation({ icon: banOutline, ...caption }, 'danger', at);
    if (why) this.toasts.presentToast(why);
  }

  private async haveAttachments(messages: readonly RelayJson[]): Promise<boolean> {
    const lists = await Promise.all(messages.map((message) => this.messageForwardService.attachmentsOf(message)));
    return lists.some(({ length }) => length > 0);
  }

  private admit({ mode, conversationId, threadId }: Target, at: DropPoint): Conversation | void {
    if (this.dragForwardInFlight) {
      return this.overlay.showDragForwardConfirmation({ text: 'Forwarding in progress…', icon: timeOutline }, 'info', at);
    }
    const conversation = this.conversations.getConversationById(conversationId);
    if (!conversation) return this.refuse({ text: 'Conversation unavailable', icon: removeCircleOutline }, at);
    return this.messageForwardService.isAllowForwadingMessage(conversation, threadId)
      ? conversation
      : this.refuse({ text: TEXTS[mode].refused }, at, TEXTS[mode].why);
  }

  private async publish(
    messages: readonly RelayJson[],
    target: Target,
    conversation: Conversation,
    includeAttachments: boolean,
  ): Promise<void> {
    if (target.mode === 'reply' && !(await this.isStored(target.targetMessageId))) {
      return this.toasts.presentToast('Reply target is no longer available');
    }
    const { mode, threadId } = target;
    const options = { thread: threadId, layout: mode === 'attach' ? MessageLayout.note : undefined, includeAttachments };
    try {
      const copies = await this.messageForwardService.forward(messages, conversation, options);
      const copied = new Set(copies.map((copy) => quoteOf(copy).forwardedSourceMessageId));
      const missed = messages.filter(({ messageId }) => !copied.has(messageId)).length;
      if (missed > 0)
        this.toasts.presentToast(`${missed} ${missed === 1 ? 'message' : 'messages'} could not be ${TEXTS[mode].done}`);
    } catch (error) {
      if (!isOfDeletedMessage(error)) throw error;
      this.toasts.presentToast(TEXTS[mode].nothing);
    }
  }

  /** The table logs a failed read. */
  private async isStored(messageId: string): Promise<boolean> {
    const message = await this.messageTable.getById(messageId);
    return !!message && !isTombstone(message);
  }
}
