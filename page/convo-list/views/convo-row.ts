import { ChangeDetectionStrategy, Component, computed, ElementRef, inject, input, output } from '@angular/core';
import { chatbubblesOutline, ellipsisHorizontal, notificationsOffOutline, pin } from 'ionicons/icons';
import { ChatThreadInfoList, dockedThreadColumnId } from '@core/columns';
import type { Conversation } from '@core/conversations/conversation';
import { convertHTML, stripHtmlTags } from '@core/messages/plain-text';
import { rootOfThread } from '@core/records';
import { Today } from '@core/state/today';
import { UserState } from '@core/state/user-state';
import { customDate } from '@core/utils/dates';
import { CallContinuity, CallIndicator, TeamChip } from '@groups';
import { ThreadPicture } from '@media';
import { ConversationMenu, ThreadMenu } from '@message-actions/conversation-menu';
import { Avatar } from '@ui/avatar';
import { badgeText } from '@ui/badge-text';
import { Icon } from '@ui/icon';
import type { Anchor } from '@ui/overlays';
import { SanitizeHtmlPipe } from '@ui/sanitize-html.pipe';
import { RowCounts } from '../rows/row-counts';
import { getLastMessage, getListItemDisplayTime, getThreadPreviewText, type ListEntry } from '../rows/row-values';

/** A conversation or a thread. Its content labels the button that leads to unread threads. */
@Component({
  selector: 'app-convo-row',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar, CallIndicator, Icon, SanitizeHtmlPipe, TeamChip, ThreadPicture],
  host: {
    class: 'vm-row',
    role: 'link',
    '[attr.id]': 'elementId("convo")',
    '[class.is-repeat]': 'isRepeat()',
    '[class.is-selected]': 'isSelected()',
    '[class.is-unread]': 'unreadCount() > 0',
    '[attr.aria-current]': 'isSelected()',
    '(click)': 'chosen.emit()',
    '(contextmenu)': 'openMenu($event, $event)',
  },
  styles: `
    .vm-row__state {
      align-items: center;
    }
    .vm-row__state:has(app-call-indicator) {
      margin-inline-start: auto;
    }
    .conversation-chip {
      display: block;
      flex: none;
      max-width: min(100px, 40%);
    }
    .threads {
      flex: none;
    }
    .threads:hover {
      color: var(--vm-on-accent);
      background: var(--vm-accent);
    }
    .preview ::ng-deep .vm-icon {
      display: inline-block;
      vertical-align: -2px;
    }
  `,
  template: `
    @let item = entry();
    @if (item.type === 'thread') {
      <app-thread-picture [root]="rootOfThread(item.record)" [conversation]="item.conversation">
        @if (badge(); as text) {
          <span class="vm-badge" role="img" [attr.aria-label]="text + ' unread'" [attr.id]="elementId('unread')">{{ text }}</span>
        }
      </app-thread-picture>
    } @else {
      <app-avatar [name]="item.name" [picture]="item.avatar" [kind]="item.type === 'group' ? 'group' : 'person'">
        @if (badge(); as text) {
          <span class="vm-badge" role="img" [attr.aria-label]="text + ' unread'" [attr.id]="elementId('unread')">{{ text }}</span>
        }
      </app-avatar>
    }
    <div class="vm-row__line">
      <span class="vm-row__name vm-cut" dir="auto" [title]="name()">{{ name() }}</span>
      @if (item.type === 'thread') {
        @if (item.conversation.fullName; as chat) {
          <span class="conversation-chip vm-chip vm-cut" dir="auto" [title]="chat">{{ chat }}</span>
        }
      } @else if (teamId(); as teamId) {
        <app-team-chip [teamId]="teamId" />
      }
      <span class="vm-row__state">
        @if (hasCall()) {
          <app-call-indicator [groupId]="item.id" />
        }
        @if (item.pinned) {
          <app-icon class="vm-icon--xs vm-icon--pin" [icon]="icons.pin" />
        }
        @if (item.muted) {
          <app-icon class="vm-icon--xs" [icon]="icons.notificationsOffOutline" />
        }
      </span>
    </div>
    <time class="vm-row__time">{{ time() }}</time>
    <div class="vm-row__text">
      @if (withUnreadThreads(); as conversation) {
        <button
          class="threads vm-chip vm-chip--accent"
          aria-label="View unread threads"
          title="Unread threads"
          (click)="threadsChosen.emit(conversation); $event.stopPropagation()"
        >
          <app-icon [icon]="icons.chatbubblesOutline" /><ng-content />
        </button>
      }
      <span #text class="preview vm-cut" [innerHTML]="preview() | sanitizeHtml" (mouseenter)="text.title = plainPreview()"></span>
    </div>
    <button #more class="vm-row__more" aria-label="More" (click)="openMenu($event, more)">
      <app-icon class="vm-icon--sm" [icon]="icons.ellipsisHorizontal" />
    </button>
  `,
})
export class ConvoRow {
  readonly entry = input.required<ListEntry>();
  /** A conversation shows and counts the replies in its threads too. */
  readonly withReplies = input.required<boolean>();
  /** An earlier section shows the entry already. */
  readonly isRepeat = input(false);
  readonly chosen = output();
  readonly threadsChosen = output<Conversation>();

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly columns = inject(ChatThreadInfoList);
  private readonly conversationMenu = inject(ConversationMenu);
  private readonly threadMenu = inject(ThreadMenu);
  private readonly callContinuity = inject(CallContinuity);
  private readonly counts = inject(RowCounts);
  private readonly users = inject(UserState);
  private readonly today = inject(Today);

  protected readonly icons = { chatbubblesOutline, ellipsisHorizontal, notificationsOffOutline, pin };
  protected readonly rootOfThread = rootOfThread;
  protected readonly unreadCount = computed(() => this.counts.getListItemUnreadCount(this.entry(), this.withReplies()));
  protected readonly badge = computed(() => badgeText(this.unreadCount()));
  protected readonly hasCall = computed(() => this.callContinuity.callsOf(this.entry().id).length > 0);
  protected readonly plainPreview = computed(() => stripHtmlTags(this.preview()).trim());

  protected readonly name = computed(() => {
    const entry = this.entry();
    return entry.type === 'thread' ? entry.name : (entry.name ?? entry.fullName ?? '');
  });

  protected readonly teamId = computed(() => {
    const entry = this.entry();
    return entry.type === 'thread' ? undefined : entry.team?.teamId;
  });

  protected readonly isSelected = computed(() => {
    const entry = this.entry();
    const key = entry.type === 'thread' ? dockedThreadColumnId(entry.conversation.id, entry.id) : entry.id;
    return this.columns.enabledColumn()?.key === key;
  });

  protected readonly withUnreadThreads = computed(() => {
    const entry = this.entry();
    return entry.type !== 'thread' && this.counts.getUnreadCountInThreads(entry) > 0 ? entry : undefined;
  });

  protected readonly preview = computed(() => {
    const entry = this.entry();
    return entry.type === 'thread'
      ? convertHTML(getThreadPreviewText(entry, this.users))
      : getLastMessage(entry, this.withReplies());
  });

  protected readonly time = computed(() => {
    this.today.date();
    const time = getListItemDisplayTime(this.entry(), this.withReplies());
    return time ? customDate(time) : '';
  });

  /** Only the first row of an entry bears its ids. */
  protected elementId(prefix: string): string | null {
    return this.isRepeat() ? null : `${prefix}_${this.entry().id}`;
  }

  protected openMenu(event: Event, at: Anchor): void {
    event.preventDefault();
    event.stopPropagation();
    // The menu hands the keyboard back when it closes, and the button that had it is hidden by then.
    if (this.element.contains(document.activeElement)) this.element.focus({ preventScroll: true });
    const entry = this.entry();
    void (entry.type === 'thread' ? this.threadMenu.open(at, entry) : this.conversationMenu.open(at, entry));
  }
}
