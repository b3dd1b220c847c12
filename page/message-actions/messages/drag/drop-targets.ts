import { computed, ElementRef, inject, Injectable } from '@angular/core';
import { ChatThreadState, MessageWindow } from '@chat-thread/core';
import { normalizeContentType } from '@core/messages/content-json';
import { isTombstone, isUploadUnfinished, MessageContentType as Type, type RelayJson } from '@core/records';
import { UserState } from '@core/state/user-state';
import { type DragForwardHoverTarget, DragForwardService, type DragForwardSession } from '@message-actions/drag-forward';
import { MessageForwardService } from '@message-actions/forwarding';

/** What a column offers to dragged messages: its own messages, and the zone at its foot. */
@Injectable()
export class DropTargets {
  private readonly state = inject(ChatThreadState);
  private readonly window = inject(MessageWindow);
  private readonly forwardService = inject(MessageForwardService);
  private readonly service = inject(DragForwardService);
  private readonly users = inject(UserState);
  private readonly element = inject<ElementRef<Element>>(ElementRef).nativeElement;

  /** No `computed`: one that only passing readers ask would keep the columns of earlier ones in memory. */
  readonly ownsDragForwardSession = () => this.service.session()?.sourceArea === this.element;

  /** The pointer is over this column, or over its row in the sidebar; or a drop on it waits for its answer. */
  readonly isPointedAt = computed(() => {
    if (this.service.askedColumnId() === this.state.getColumnFocusId()) return true;
    const target = this.service.hoverTarget();
    const isOnRow = target?.mode === 'forward' && !target.columnId && target.conversationId === this.state.conversationId();
    return this.service.pendingArea() === this.element || (isOnRow && target.threadId === this.state.getCurrentThreadRootId());
  });

  /** Messages are deleted where they come from, and forwarded to another column. */
  readonly zone = computed(() => {
    const session = this.service.session();
    if (!session) return null;
    if (this.ownsDragForwardSession()) return session.canDelete ? 'delete' : null;
    const { state } = this;
    const isPending = this.service.pendingArea() === this.element && session.sourceColumnId !== state.getColumnFocusId();
    return isPending &&
      this.forwardService.isAllowForwadingMessage(state.currentSelectedConversation(), state.getCurrentThreadRootId())
      ? 'forward'
      : null;
  });

  constructor() {
    this.service.registerArea((hit, session) => this.resolveDragForwardTarget(hit, session));
  }

  /** The bubble or tile of a message that is on screen; of two, the one around `near`. */
  elementOf(messageId: string, near: Element | null): Element | null {
    const selector = `[data-message-id="${CSS.escape(messageId)}"]`;
    const holder = near?.closest(selector) ?? this.element.querySelector(selector);
    return holder && faceOf(holder);
  }

  private resolveDragForwardTarget(hit: Element, session: DragForwardSession): DragForwardHoverTarget | null {
    if (hit.closest('.drag-forward-delete-zone')) return { mode: 'delete' };
    const destination = {
      conversationId: this.state.conversationId(),
      columnId: this.state.getColumnFocusId(),
      threadId: this.state.getCurrentThreadRootId(),
      name: this.state.currentSelectedConversation().fullName?.trim() ?? '',
    };
    if (hit.closest('.drag-forward-footer-zone')) return { ...destination, mode: 'forward' };

    const holder = hit.closest<HTMLElement>('[data-message-id], app-thread-hero');
    // A root counts also where it is no bubble: folded, or as a note's form.
    const messageId = holder && (holder.dataset['messageId'] ?? this.state.getCurrentThreadRootId());
    if (!messageId) return null;
    if (messageId === session.sourceMessageId && this.ownsDragForwardSession()) return { mode: 'cancel' };
    const message = this.window.findLoadedMessageById(messageId);
    const mode = message && this.getDragForwardDropMode(message);
    if (!mode || session.messages.some((dragged) => dragged.messageId === messageId)) return null;

    return {
      ...destination,
      mode,
      threadId: messageId,
      targetMessageId: messageId,
      senderName: this.users.senderNameOf(message).trim(),
      element: faceOf(holder),
    };
  }

  /** Null for a message that can have no thread. */
  private getDragForwardDropMode(message: RelayJson): 'attach' | 'reply' | null {
    const type = normalizeContentType(message.contentType);
    if (type === Type.systemMessage || type === Type.call || isTombstone(message) || isUploadUnfinished(message)) return null;
    return type === Type.note || this.state.isOwn(message) ? 'attach' : 'reply';
  }
}

function faceOf(holder: Element): Element {
  return holder.querySelector('.vm-bubble, app-note-hero, app-hero-summary > button') ?? holder;
}
