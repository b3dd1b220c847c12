import { AsyncPipe } from '@angular/common';
import { ChangeDetectionStrategy, Component, computed, effect, ElementRef, inject, input, output } from '@angular/core';
import { shouldExistThumbInMediaDb } from '@core/files/media-rules';
import { MentionNames } from '@core/messages/mention-names';
import type { RelayJson } from '@core/records';
import { UserState } from '@core/state/user-state';
import { AttachmentThumbPipe, hasThumbnail, QuoteThumbPipe, sameFiles } from '@media';
import { Avatar } from '@ui/avatar';
import { Icon } from '@ui/icon';
import { chevronDownOutline, play } from 'ionicons/icons';
import { ChatThreadState, ColumnScroll, MessageHighlights } from '../../core';
import { summarizeRoot } from './root-summary';
import { HERO_SUMMARY_PX } from './thread-measures';

/** A thread's root in two lines. */
@Component({
  selector: 'app-hero-summary',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [AsyncPipe, AttachmentThumbPipe, Avatar, Icon, QuoteThumbPipe],
  host: { '[style.height.px]': 'height' },
  styleUrl: './hero-summary.css',
  template: `
    @let isNote = state.isHeroNoteVariant();
    @let picture = hasThumbnail() ? (files() | attachmentThumb | async) : root().quoteThumbUrl && (files() | quoteThumb | async);
    <button
      type="button"
      aria-expanded="false"
      [disabled]="!root().from"
      [class.is-highlighted]="highlights.highlighted()?.messageId === root().messageId"
      (click)="pressed.emit()"
    >
      @if (picture) {
        <span class="picture">
          <img alt="" draggable="false" [src]="picture" />
          @if (summary().hasPlayMark) {
            <span class="vm-play"><app-icon class="vm-icon--xs" [icon]="icons.play" /></span>
          }
        </span>
      } @else if (isNote && summary().icon; as icon) {
        <app-icon class="kind" [icon]="icon" />
      }
      <span class="words">
        <b class="vm-cut" dir="auto" [title]="summary().title">{{ summary().title }}</b>
        <span class="line">
          @if (!isNote && root().from) {
            <app-avatar size="xs" [name]="senderName()" [picture]="sender()?.photo" />
            <span class="sender vm-cut" dir="auto">{{ senderName() }}</span>
            @if (summary().icon; as icon) {
              <app-icon class="vm-icon--sm" [icon]="icon" />
            }
          }
          <span class="vm-cut" dir="auto" [title]="summary().text">{{ summary().text }}</span>
        </span>
      </span>
      @if (root().from) {
        <span role="img" [attr.aria-label]="isNote ? 'Expand note details' : 'Expand message details'">
          <app-icon class="vm-icon--sm" [icon]="icons.expand" />
        </span>
      }
    </button>
  `,
})
export class HeroSummary {
  readonly root = input.required<RelayJson>();
  readonly pressed = output();

  protected readonly state = inject(ChatThreadState);
  protected readonly highlights = inject(MessageHighlights);
  private readonly users = inject(UserState);
  private readonly mentionNames = inject(MentionNames);

  protected readonly height = HERO_SUMMARY_PX;
  protected readonly icons = { play, expand: chevronDownOutline };
  protected readonly files = sameFiles(this.root);
  protected readonly hasThumbnail = computed(
    () => shouldExistThumbInMediaDb(this.root().contentType) && hasThumbnail(this.root()),
  );
  protected readonly sender = computed(() => this.users.getUserFromState(this.root().fromLinkId || this.root().from));
  protected readonly senderName = computed(() => this.users.senderNameOf(this.root()) || 'Someone');
  protected readonly summary = computed(() =>
    summarizeRoot(this.root(), this.state.currentSelectedConversation().fullName ?? '', (text) =>
      this.mentionNames.getFilteredChatMsgForNotification(text, this.root()),
    ),
  );

  constructor() {
    const [scroll, { nativeElement }] = [inject(ColumnScroll), inject<ElementRef<HTMLElement>>(ElementRef)];
    effect((onCleanup) => onCleanup(scroll.register(this.root().messageId, nativeElement)));
  }
}
