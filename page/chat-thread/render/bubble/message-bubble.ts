import { ChangeDetectionStrategy, Component, computed, inject, input, viewChild } from '@angular/core';
import { coerceToString, isSingleEmoji, normalizeContentType } from '@core/messages/content-json';
import { MessageText } from '@core/messages/message-text';
import { MessageContentType, noteContentOf, quoteOf, QuoteType } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { ConversationUtils } from '@core/utils';
import { NoteDetailsPreviewComponent, NoteKind } from '@notes/index';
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
} from '../../core';
import { blockOf, bubbleWidthOf } from '../content/content-layout';
import { MessageResponses } from '../message-responses';
import { BubbleContent } from './bubble-content';
import { MessageHead } from './message-head';
import { MessageMeta } from './message-meta';
import { QuickActions } from './quick-actions';
import { ReactionsRow } from './reactions-row';
import { RepliedComponent } from './replied.component';
import { RepliesButton } from './replies-button';

/** One message: who wrote it, what it answers and says, how far it has come, and what others made of it. */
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
  host: { '(pointerenter)': 'quickActions()?.isAwake?.set(true)' },
  templateUrl: './message-bubble.html',
  styles: `
    :host {
      display: block;
    }
    .vm-system {
      width: fit-content;
      margin-inline: auto;
      overflow-wrap: anywhere;
    }
    .vm-bubble--deleted app-icon {
      display: inline-block;
      margin-inline-end: var(--vm-3);
      vertical-align: -2px;
    }
    .opens {
      cursor: pointer;
    }
    .thread-title {
      display: block;
      font-weight: 600;
      text-align: start;
    }
    .vm-message > app-note-kind {
      grid-area: 1 / 1 / span 3;
    }
    .vm-bubble--note {
      width: 404px;
    }
  `,
})
export class MessageBubble {
  readonly row = input.required<MessageRow>();

  protected readonly actions = inject(ColumnActions);
  private readonly state = inject(ChatThreadState);
  private readonly window = inject(MessageWindow);
  private readonly responses = inject(MessageResponses);
  private readonly dataShareService = inject(DataShareService);

  protected readonly quickActions = viewChild(QuickActions);
  protected readonly icons = { deleted: trashOutline };
  protected readonly message = computed(() => this.row()());
  protected readonly shape = computed(() => this.window.shapeOf(this.message()), { equal: isSameShape });
  protected readonly isOwn = computed(() => this.state.isOwn(this.message()));
  protected readonly text = computed(() => coerceToString(this.message().msg));

  private readonly contentType = computed(() => normalizeContentType(this.message().contentType));
  private readonly quote = computed(() => quoteOf(this.message()));
  private readonly isRoot = computed(() => this.state.isCurrentThreadRootMessage(this.message().messageId));
  private readonly senderId = computed(() => this.message().fromLinkId || this.message().from);
  private readonly sender = computed(() => this.dataShareService.getUserFromState(this.senderId()));

  protected readonly isSystemMessage = computed(() => this.contentType() === MessageContentType.systemMessage);
  protected readonly isDeleted = computed(() => this.quote().quoteType === QuoteType.deleted);
  protected readonly hasContent = computed(() => this.contentType() !== MessageContentType.text);
  protected readonly hasQuote = computed(() => this.quote().quoteType === QuoteType.replied || !!this.quote().sourceMessageId);
  protected readonly threadTitle = computed(() => (this.isRoot() ? '' : coerceToString(this.message().rootThreadTitle)));
  protected readonly replyCount = computed(() => (this.isRoot() ? 0 : this.responses.replyCountOf(this.message().messageId)));
  protected readonly note = computed(() =>
    this.contentType() === MessageContentType.note ? noteContentOf(this.message()) : null,
  );
  protected readonly hasDetails = computed(
    () => !!this.note() || (!this.isRoot() && !this.isDeleted() && this.responses.hasAttachments(this.message().messageId)),
  );
  /** Where only admins may write, a thread is the one way to answer, and so it is offered under every message. */
  protected readonly offersReplies = computed(() => {
    if (this.isRoot() || this.contentType() === MessageContentType.call) return false;
    return (
      this.hasDetails() || this.replyCount() > 0 || !!this.threadTitle() || (this.state.isRestrictedGroup() && !this.isDeleted())
    );
  });
  /** A note's words are its title and details. */
  protected readonly body = computed(() => this.note()?.details ?? this.text());
  protected readonly isLargeEmoji = computed(
    () => isSingleEmoji(this.text()) && !this.hasContent() && !this.hasQuote() && !this.offersReplies(),
  );
  /** A caption wraps to the width of what it describes. */
  protected readonly width = computed(() => (this.isDeleted() ? null : bubbleWidthOf(this.message())));
  /** Then the time lies on the picture. */
  protected readonly endsWithPicture = computed(
    () => blockOf(this.message()) === 'picture' && !this.isDeleted() && !this.body() && !this.offersReplies(),
  );
  protected readonly showsReactions = computed(
    () =>
      this.responses.reactionsTo(this.message().messageId).usersReaction.size > 0 &&
      !(this.isDeleted() && this.state.isThreadContextActive()),
  );

  protected readonly hasQuickActions = computed(() => !shouldDisableContextMenu(this.message(), this.state.facts()));
  protected readonly hasInfo = computed(() => !shouldDisableMessageInfo(this.message(), this.isOwn(), this.state.facts()));
  protected readonly isFromMember = computed(() =>
    ConversationUtils.isGroupMember(this.state.currentSelectedConversation(), this.senderId()),
  );

  protected readonly senderName = computed(() => {
    const name = this.sender()?.fullName || coerceToString(this.message().senderName);
    return name || (this.state.isGroup() ? 'Unknown Contact' : (this.state.currentSelectedConversation().fullName ?? ''));
  });
  protected readonly senderPhoto = computed(() => {
    const isPeer = !this.state.isGroup() && !this.isOwn();
    return this.sender()?.photo || (isPeer ? this.state.currentSelectedConversation().avatar : null);
  });

  /** The message's menu takes the place of the window's own. */
  protected onRightClick(event: MouseEvent): void {
    event.preventDefault();
    event.stopPropagation();
    this.actions.onRightClick(this.message(), event);
  }

  protected onSenderClick(event: MouseEvent): void {
    this.actions.openUserDetailsPopover(this.senderId(), event);
  }

  protected idOf(prefix: string): string {
    return elementId(prefix, this.state.chatType(), this.message().messageId);
  }
}
