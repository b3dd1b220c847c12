import { effect, ElementRef, inject, Injectable, untracked } from '@angular/core';
import { canShowDragForwardHandle, ChatThreadState } from '@chat-thread/core';
import { ChatThreadInfoList } from '@core/columns';
import { getDragForwardPreviewSnippet } from '@core/messages/message-snippet';
import type { RelayJson } from '@core/records';
import { ClosingWork } from '@core/state/closing-work';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import {
  captionOfMessages,
  DragForwardService,
  DragGesture,
  DragOverlay,
  type DragStart,
  type Drop,
  DropActions,
  type DropPoint,
} from '@message-actions/drag-forward';
import { MessageDeletion } from '../message-deletion';
import { MessageMenu } from '../message-menu';
import { DragSelection } from './drag-selection';
import { DropTargets } from './drop-targets';

/** Drags messages out of a column, and sees to what their drop asks for. */
@Injectable()
export class MessageDrag {
  private readonly state = inject(ChatThreadState);
  private readonly deletion = inject(MessageDeletion);
  private readonly menu = inject(MessageMenu);
  private readonly selection = inject(DragSelection);
  private readonly targets = inject(DropTargets);
  private readonly actions = inject(DropActions);
  private readonly service = inject(DragForwardService);
  private readonly gesture = inject(DragGesture);
  private readonly overlay = inject(DragOverlay);
  private readonly columns = inject(ChatThreadInfoList);
  private readonly users = inject(UserState);
  private readonly closingWork = inject(ClosingWork);
  private readonly messageTable = inject(DbOperationService).messageTable;
  private readonly element = inject<ElementRef<Element>>(ElementRef).nativeElement;

  /** Withdraws the question of the last drop. */
  private question?: AbortController;

  constructor() {
    effect(() => {
      if (this.state.isCurrentColumnDisabled()) untracked(() => this.clearDragForwardSelectionOnDeactivation());
    });
  }

  async onDragHandlePress(message: RelayJson, press: PointerEvent): Promise<void> {
    const isCurrent = this.state.sameSwitch();
    const drop = await this.gesture.follow(press, () => (isCurrent() ? this.begin(message, press.target as Element) : null));
    if (drop && (await this.onDragForwardDrop(drop))) this.selection.clearDragForwardMultiSelect();
  }

  /** Ends the column's own drag, its selection and its question. What was confirmed goes on. */
  reset(): void {
    this.clearDragForwardSelectionOnDeactivation();
    this.question?.abort();
  }

  private clearDragForwardSelectionOnDeactivation(): void {
    if (this.targets.ownsDragForwardSession()) this.service.resetSession();
    this.selection.clearDragForwardMultiSelect();
  }

  private begin(message: RelayJson, handle: Element): DragStart | null {
    const { state } = this;
    if (!canShowDragForwardHandle(message, state.facts())) return null;
    const messages = this.selection.takeWith(message);
    const isConfined = state.threadShell() === 'float';
    const isBounded = isConfined || !(state.threadShell() || this.columns.isActivateMultipleThread());
    return {
      session: {
        messages,
        sourceMessageId: message.messageId,
        conversationId: state.conversationId(),
        threadId: state.getCurrentThreadRootId(),
        sourceColumnId: state.getColumnFocusId(),
        sourceArea: this.element,
        canDelete: messages.every((dragged) => this.menu.canDeleteMessageWithMenuRules(dragged)),
      },
      caption: captionOfMessages(messages, getDragForwardPreviewSnippet(message, this.users)),
      sourceElement: this.targets.elementOf(message.messageId, handle),
      bounds: isBounded ? this.element.getBoundingClientRect() : null,
      isConfined,
    };
  }

  /** Tells whether the person confirmed. Only then the keyboard follows the messages. */
  private async onDragForwardDrop({ session, target, at }: Drop): Promise<boolean> {
    if (target.mode === 'cancel') return false;
    const { signal } = (this.question = new AbortController());
    if (target.mode === 'delete') return this.handleDragForwardDelete(session.messages, at, signal);

    const key = target.columnId ?? target.conversationId;
    const leadsAway = this.columns.isActivateMultipleThread() && key !== session.sourceColumnId && !!this.columns.getColumn(key);
    const onConfirmed = () => leadsAway && this.columns.addFocusToColumn(key);
    this.service.askedColumnId.set(target.columnId ?? null);
    return this.actions
      .copy(session.messages, target, at, { signal, onConfirmed })
      .finally(() => this.service.askedColumnId.set(null));
  }

  private async handleDragForwardDelete(dragged: readonly RelayJson[], at: DropPoint, signal: AbortSignal): Promise<boolean> {
    const isSingle = dragged.length === 1;
    const text = isSingle ? 'Delete this message?' : `Delete ${dragged.length} messages?`;
    const option = isSingle ? 'Include attachments' : 'Include attachments for all';
    const includeAttachmentsLabel = (await this.deletion.haveAttachments(dragged)) ? option : undefined;
    const answer = await this.overlay.ask({ at, mode: 'delete', text, includeAttachmentsLabel }, signal);
    if (answer) await this.closingWork.hold(this.delete(dragged, at, !!includeAttachmentsLabel && answer.includeAttachments));
    return !!answer;
  }

  /** Rights and messages may have gone since the drag began. */
  private async delete(dragged: readonly RelayJson[], at: DropPoint, includeAttachments: boolean): Promise<void> {
    const conversation = this.state.currentSelectedConversation();
    const stored = await Promise.all(dragged.map(({ messageId }) => this.messageTable.getById(messageId).catch(() => null)));
    const messages = stored.flatMap((message) => (message && this.menu.canDeleteMessageWithMenuRules(message) ? message : []));
    if (messages.length < dragged.length) {
      this.actions.refuse({ text: 'Delete not available' }, at, 'You cannot delete the selected message(s)');
    } else {
      await this.deletion.deleteMessages(messages, conversation, includeAttachments);
    }
  }
}
