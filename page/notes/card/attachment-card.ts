import { ChangeDetectionStrategy, Component, computed, effect, inject, input, signal, untracked } from '@angular/core';
import { MentionNames } from '@core/messages/mention-names';
import { resolveMessagePreviewIcon } from '@core/messages/message-preview';
import { contentOf, MessageContentType as Type, type RelayJson } from '@core/records';
import { UserState } from '@core/state/user-state';
import { isYoutubeVideoUrl } from '@core/utils/youtube';
import { FileKind, hasThumbnail, MediaLoader, sameFiles } from '@media';
import { Avatar } from '@ui/avatar';
import { Icon } from '@ui/icon';
import { Tooltip } from '@ui/tooltip';
import { play } from 'ionicons/icons';
import { defer, filter, repeat, take, timer } from 'rxjs';
import { getAttachmentTooltipDescription, getAttachmentTooltipTitle, splitLabel } from './attachment-rules';

const THUMB_RETRY_DELAYS_MS = [600, 1400, 2600, 4200];

/** One attached message: its thumbnail or icon, a label, and more about it under the pointer. */
@Component({
  selector: 'app-attachment-card',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar, FileKind, Icon, Tooltip],
  styleUrl: './attachment-card.css',
  template: `
    <div class="card" [appTooltip]="tip">
      <div class="thumb">
        @if (thumbUrl(); as url) {
          <img alt="" draggable="false" [src]="url" (error)="thumbUrl.set('')" />
        } @else if (isFile()) {
          <app-file-kind [fileName]="label().join('')" />
        } @else {
          <app-icon class="vm-icon--lg" [icon]="icon()" />
        }
        @if (isPlayable()) {
          <span class="vm-play"><app-icon class="vm-icon--xs" [icon]="playIcon" /></span>
        }
      </div>
      <div class="label" dir="auto">
        <span class="vm-cut">{{ withNames(label()[0]) }}</span>
        <span>{{ label()[1] }}</span>
      </div>
    </div>
    <ng-template #tip>
      <b class="title">
        @if (isText()) {
          <app-avatar size="xs" [name]="title()" [picture]="sender()?.photo" />
        }
        <span class="lines">{{ title() }}</span>
      </b>
      <span class="lines">{{ withNames(description()) }}</span>
    </ng-template>
  `,
})
export class AttachmentCard {
  readonly attachment = input.required<RelayJson>();

  private readonly loader = inject(MediaLoader);
  private readonly users = inject(UserState);
  private readonly mentionNames = inject(MentionNames);

  private readonly type = computed(() => this.attachment().contentType);
  private readonly files = sameFiles(this.attachment);
  protected readonly thumbUrl = signal('');
  protected readonly playIcon = play;
  protected readonly icon = computed(() => resolveMessagePreviewIcon(this.attachment()));
  protected readonly label = computed(() => splitLabel(this.attachment()));
  protected readonly isText = computed(() => this.type() === Type.text);
  protected readonly isFile = computed(() => this.type() === Type.file || this.type() === Type.document);
  protected readonly isPlayable = computed(() =>
    this.type() === Type.video || this.type() === Type.giphy
      ? !!this.thumbUrl()
      : this.type() === Type.webLink && isYoutubeVideoUrl(contentOf(this.attachment()).url),
  );

  protected readonly sender = computed(() => this.users.getUserFromState(this.attachment().fromLinkId));
  protected readonly description = computed(() => getAttachmentTooltipDescription(this.attachment()));
  protected readonly title = computed(() =>
    this.isText() ? this.users.senderNameOf(this.attachment()) || 'Message' : getAttachmentTooltipTitle(this.attachment()),
  );

  constructor() {
    effect((onCleanup) => {
      const files = this.files();
      if (hasThumbnail(files)) onCleanup(untracked(() => this.showThumbnail(files)));
    });
  }

  protected withNames(text: string): string {
    return this.mentionNames.removeMentionIdFromMessage(text, this.attachment());
  }

  /** Gives what ends it. */
  private showThumbnail(message: RelayJson): () => void {
    let url = '';
    const loading = defer(() => this.loader.thumbnail(message))
      .pipe(
        repeat({ count: THUMB_RETRY_DELAYS_MS.length + 1, delay: (failures) => timer(THUMB_RETRY_DELAYS_MS[failures - 1]) }),
        filter(Boolean),
        take(1),
      )
      .subscribe((picture) => this.thumbUrl.set((url = URL.createObjectURL(picture))));
    return () => {
      loading.unsubscribe();
      URL.revokeObjectURL(url);
      this.thumbUrl.set('');
    };
  }
}
