import { ChangeDetectionStrategy, Component, computed, ElementRef, inject, input } from '@angular/core';
import { ellipsisHorizontal, notificationsOffOutline, pin } from 'ionicons/icons';
import { ChatThreadInfoList } from '@core/columns';
import type { Conversation } from '@core/conversations/conversation';
import { stripHtmlTags } from '@core/messages/plain-text';
import { Today } from '@core/state/today';
import { CallContinuity, CallIndicator, TeamChip } from '@groups/index';
import { ConversationMenu } from '@message-actions/index';
import { Avatar } from '@ui/avatar';
import { Icon } from '@ui/icon';
import type { Anchor } from '@ui/overlays';
import { SanitizeHtmlPipe } from '@ui/sanitize-html.pipe';
import { ListOpening } from '../list-opening';
import { customDate, getLastMessage, getListItemDisplayTime } from '../row-values';

@Component({
  selector: 'app-convo-row',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar, CallIndicator, Icon, SanitizeHtmlPipe, TeamChip],
  host: {
    class: 'vm-row',
    role: 'link',
    '[attr.id]': 'elementId("convo")',
    '[class.is-repeat]': 'isRepeat()',
    '[class.is-selected]': 'isSelected()',
    '[class.is-unread]': 'unreadCount() > 0',
    '[attr.aria-current]': 'isSelected()',
    '(click)': 'opening.onConversationSelectEmit(conversation())',
    '(contextmenu)': 'openMenu($event, $event)',
  },
  styles: `
    .vm-row__state {
      align-items: center;
    }
    .vm-row__state:has(app-call-indicator) {
      margin-inline-start: auto;
    }
    .preview ::ng-deep .vm-icon {
      display: inline-block;
      vertical-align: -2px;
    }
  `,
  template: `
    @let entry = conversation();
    <app-avatar [name]="entry.name" [picture]="entry.avatar" [kind]="entry.type === 'group' ? 'group' : 'person'">
      @if (unreadCount(); as count) {
        <span class="vm-badge" [attr.id]="elementId('unread')">{{ count > 99 ? '99+' : count }}</span>
      }
    </app-avatar>
    <div class="vm-row__line">
      <span class="vm-row__name vm-cut" dir="auto" [title]="name()">{{ name() }}</span>
      @if (entry.team?.teamId; as teamId) {
        <app-team-chip [teamId]="teamId" />
      }
      <span class="vm-row__state">
        @if (hasCall()) {
          <app-call-indicator [groupId]="entry.id" />
        }
        @if (entry.pinned) {
          <app-icon class="vm-icon--xs vm-icon--pin" [icon]="icons.pin" />
        }
        @if (entry.muted) {
          <app-icon class="vm-icon--xs" [icon]="icons.notificationsOffOutline" />
        }
      </span>
    </div>
    <time class="vm-row__time">{{ time() }}</time>
    <div class="vm-row__text">
      <span
        #text
        class="preview vm-cut"
        dir="auto"
        [innerHTML]="preview() | sanitizeHtml"
        (mouseenter)="text.title = plainPreview()"
      ></span>
    </div>
    <button #more class="vm-row__more" aria-label="More" (click)="openMenu($event, more)">
      <app-icon class="vm-icon--sm" [icon]="icons.ellipsisHorizontal" />
    </button>
  `,
})
export class ConvoRow {
  readonly conversation = input.required<Conversation>();
  /** An earlier section shows the conversation already. */
  readonly isRepeat = input(false);

  protected readonly opening = inject(ListOpening);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly columns = inject(ChatThreadInfoList);
  private readonly conversationMenu = inject(ConversationMenu);
  private readonly callContinuity = inject(CallContinuity);
  private readonly today = inject(Today);

  protected readonly icons = { ellipsisHorizontal, notificationsOffOutline, pin };
  protected readonly name = computed(() => this.conversation().name ?? this.conversation().fullName ?? '');
  protected readonly isSelected = computed(() => this.columns.enabledColumn()?.key === this.conversation().id);
  protected readonly unreadCount = computed(() => this.conversation().unreadCount ?? 0);
  protected readonly hasCall = computed(() => this.callContinuity.callsOf(this.conversation().id).length > 0);
  protected readonly preview = computed(() => getLastMessage(this.conversation()));
  protected readonly plainPreview = computed(() => stripHtmlTags(this.preview()).trim());

  protected readonly time = computed(() => {
    this.today.date();
    const time = getListItemDisplayTime(this.conversation());
    return time ? customDate(time) : '';
  });

  /** Only the first row of a conversation bears its ids. */
  protected elementId(prefix: string): string | null {
    return this.isRepeat() ? null : `${prefix}_${this.conversation().id}`;
  }

  protected openMenu(event: Event, at: Anchor): void {
    event.preventDefault();
    event.stopPropagation();
    // The menu hands the focus back when it closes, and the button is hidden by then.
    this.element.focus({ preventScroll: true });
    void this.conversationMenu.open(at, this.conversation());
  }
}
