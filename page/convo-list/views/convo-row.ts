import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { ellipsisHorizontal, notificationsOffOutline, pin } from 'ionicons/icons';
import { ChatThreadInfoList } from '@core/columns';
import type { Conversation } from '@core/conversations/conversation';
import { stripHtmlTags } from '@core/messages/plain-text';
import { DataShareService } from '@core/state/data-share.service';
import { Today } from '@core/state/today';
import { ConversationMenu } from '@message-actions/index';
import { Avatar } from '@ui/avatar';
import { Icon } from '@ui/icon';
import type { Anchor } from '@ui/overlays';
import { SanitizeHtmlPipe } from '@ui/sanitize-html.pipe';
import { ListOpening } from '../list-opening';
import { customDate, getHueValueFromTeamId, getLastMessage, getListItemDisplayTime } from '../row-values';

@Component({
  selector: 'app-convo-row',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar, Icon, SanitizeHtmlPipe],
  host: {
    class: 'vm-row',
    role: 'link',
    '[id]': '"convo_" + conversation().id',
    '[class.is-selected]': 'isSelected()',
    '[class.is-unread]': 'unreadCount() > 0',
    '[attr.aria-current]': 'isSelected()',
    '(click)': 'opening.onConversationSelectEmit(conversation())',
    '(contextmenu)': 'openMenu($event, $event)',
  },
  // Rows out of view are not laid out, which keeps a list of thousands quick.
  styles: `
    :host {
      content-visibility: auto;
    }
    .vm-chip--team {
      display: block;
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
        <span class="vm-badge" [id]="'unread_' + entry.id">{{ count > 99 ? '99+' : count }}</span>
      }
    </app-avatar>
    <div class="vm-row__line">
      <span class="vm-row__name vm-cut" dir="auto" [title]="name()">{{ name() }}</span>
      @if (team(); as team) {
        <span class="vm-chip vm-chip--team vm-cut" [style.--hue]="team.hue">{{ team.name }}</span>
      }
      <span class="vm-row__state">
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

  protected readonly opening = inject(ListOpening);
  private readonly columns = inject(ChatThreadInfoList);
  private readonly conversationMenu = inject(ConversationMenu);
  private readonly teams = inject(DataShareService).teamListMapById;
  private readonly today = inject(Today);

  protected readonly icons = { ellipsisHorizontal, notificationsOffOutline, pin };
  protected readonly name = computed(() => this.conversation().name ?? this.conversation().fullName ?? '');
  protected readonly isSelected = computed(() => this.columns.enabledColumn()?.key === this.conversation().id);
  protected readonly unreadCount = computed(() => this.conversation().unreadCount ?? 0);
  protected readonly preview = computed(() => getLastMessage(this.conversation()));
  protected readonly plainPreview = computed(() => stripHtmlTags(this.preview()).trim());

  protected readonly time = computed(() => {
    this.today.date();
    const time = getListItemDisplayTime(this.conversation());
    return time ? customDate(time) : '';
  });

  protected readonly team = computed(() => {
    const team = this.teams()[this.conversation().team?.teamId ?? ''];
    return team && { name: team.teamName, hue: getHueValueFromTeamId(team.id) };
  });

  protected openMenu(event: Event, at: Anchor): void {
    event.preventDefault();
    event.stopPropagation();
    void this.conversationMenu.open(at, this.conversation());
  }
}
