import { ChangeDetectionStrategy, ChangeDetectorRef, Component, computed, inject, input, signal, viewChild } from '@angular/core';
import { isGroupMember } from '@core/conversations/conversation-records';
import { MessageText } from '@core/messages/message-text';
import type { RelayJson } from '@core/records';
import { UserState } from '@core/state/user-state';
import { NoteDetailsPreviewComponent, NoteKind } from '@notes';
import { Avatar } from '@ui/avatar';
import { Icon } from '@ui/icon';
import { trashOutline } from 'ionicons/icons';
import {
  ChatThreadState,
  ColumnActions,
  elementId,
  isSameShape,
  type MessageRow,
  MessageWindow,
  shouldDisableContextMenu,
  shouldDisableMessageInfo,
  shouldDisableReplyInThread,
} from '../../core';
import { MessageResponses } from '../message-responses';
import { BubbleContent } from './bubble-content';
import { MessageHead } from './message-head';
import { MessageMeta } from './message-meta';
import { partsOf } from './message-parts';
import { QuickActions } from './quick-actions';
import { ReactionsRow } from './reactions-row';
import { RepliedComponent } from './replied.component';
import { RepliesButton } from './replies-button';

/**
 * One message: who wrote it, what it answers and says, how far it has come, and what others made of it. A page of these is
 * built at each opening, so a value is `computed` only where that shields the view from changes to other messages.
 */
@Component({
  selector: 'app-message-bubble',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [
    Avatar,
    BubbleContent,
    Icon,
    MessageHead,
    MessageMeta,
    MessageText,
    NoteDetailsPreviewComponent,
    NoteKind,
    QuickActions,
    ReactionsRow,
    RepliedComponent,
    RepliesButton,
  ],
  host: { '(pointerenter)': 'isAwake.set(true)' },
  templateUrl: './message-bubble.html',
})
export class MessageBubble {
  readonly row = input.required<MessageRow>();

  protected readonly actions = inject(ColumnActions);
  protected readonly state = inject(ChatThreadState);
  private readonly window = inject(MessageWindow);
  private readonly responses = inject(MessageResponses);
  private readonly users = inject(UserState);
  private readonly view = inject(ChangeDetectorRef);

  private readonly quickActions = viewChild(QuickActions);
  protected readonly icons = { deleted: trashOutline };
  /** Pointer or keyboard have come near. Until then a bare button stands in for the bar of actions. */
  protected readonly isAwake = signal(false);
  protected readonly parts = computed(() => partsOf(this.message()));
  protected readonly shape = computed(() => this.window.shapeOf(this.message()), { equal: isSameShape });
  protected readonly replyCount = computed(() => (this.isRoot() ? 0 : this.responses.replyCountOf(this.message().messageId)));
  protected readonly hasDetails = computed(() => {
    const { note, isDeleted } = this.parts();
    return !!note || (!this.isRoot() && !isDeleted && this.responses.hasAttachments(this.message().messageId));
  });
  protected readonly showsReactions = computed(
    () =>
      this.responses.reactionsTo(this.message().messageId).usersReaction.size > 0 &&
      !(this.parts().isDeleted && this.state.isThreadContextActive()),
  );

  protected message(): RelayJson {
    return this.row()();
  }

  protected threadTitle(): string {
    return this.isRoot() ? '' : this.parts().threadTitle;
  }

  /** Where only admins may write, a thread is the one way to answer, and so it is offered under every message that can have one. */
  protected offersReplies(): boolean {
    const { isCall, threadTitle } = this.parts();
    if (this.isRoot() || isCall) return false;
    if (this.hasDetails() || this.replyCount() > 0 || threadTitle) return true;
    return this.state.isRestrictedGroup() && !shouldDisableReplyInThread(this.message(), false, this.state.facts());
  }

  protected hasQuickActions(): boolean {
    return !shouldDisableContextMenu(this.message(), this.state.facts());
  }

  protected hasInfo(): boolean {
    return !shouldDisableMessageInfo(this.message(), this.state.isOwn(this.message()), this.state.facts());
  }

  protected senderName(): string {
    const name = this.users.senderNameOf(this.message());
    return name || (this.state.isGroup() ? 'Unknown Contact' : (this.state.currentSelectedConversation().fullName ?? ''));
  }

  protected sender(): { photo?: string | null; isMember: boolean } {
    const [conversation, { senderId }] = [this.state.currentSelectedConversation(), this.parts()];
    const isPeer = !this.state.isGroup() && !this.state.isOwn(this.message());
    return {
      photo: this.users.getUserFromState(senderId)?.photo || (isPeer ? conversation.avatar : null),
      isMember: isGroupMember(conversation, senderId),
    };
  }

  /** At once, so that the very next key finds the bar. */
  protected handKeyboardToBar({ target, relatedTarget }: FocusEvent): void {
    const stop = target as Element;
    // A screen reader gives a button the keyboard and presses it in one go. By then the bar has taken its place.
    stop.addEventListener('click', () => this.quickActions()?.press(), { once: true });
    const comesFromAbove =
      relatedTarget instanceof Node && stop.compareDocumentPosition(relatedTarget) & Node.DOCUMENT_POSITION_PRECEDING;
    this.isAwake.set(true);
    this.view.detectChanges();
    this.quickActions()?.focus(comesFromAbove ? 'first' : 'last');
  }

  /** The message's menu takes the place of the window's own, which knows what to do with a link. */
  protected onRightClick(event: MouseEvent): void {
    if (event.target instanceof Element && event.target.closest('.web-link')) return;
    event.preventDefault();
    event.stopPropagation();
    this.actions.onRightClick(this.message(), event);
  }

  protected onSenderClick({ currentTarget }: Event): void {
    this.actions.openUserDetailsPopover(this.parts().senderId, currentTarget as Element);
  }

  protected idOf(prefix: string): string {
    return elementId(prefix, this.state.chatType(), this.message().messageId);
  }

  private isRoot(): boolean {
    return this.state.isCurrentThreadRootMessage(this.message().messageId);
  }
}
