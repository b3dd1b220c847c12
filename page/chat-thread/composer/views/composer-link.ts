import { AsyncPipe } from '@angular/common';
import { ChangeDetectionStrategy, Component, computed, inject } from '@angular/core';
import { isYoutubeVideoUrl } from '@core/utils/youtube';
import { hasThumbnail, MediaLoader, MediaViewer, ObjectUrlPipe } from '@media';
import { Icon } from '@ui/icon';
import { Name } from '@ui/name';
import { Tooltip } from '@ui/tooltip';
import { closeOutline, linkOutline, play } from 'ionicons/icons';
import { LinkPreview } from '../link-preview';

/** The card that the link in the text will get, or its outline while the page is asked. */
@Component({
  selector: 'app-composer-link',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [AsyncPipe, Icon, ObjectUrlPipe, Name, Tooltip],
  host: { '[attr.aria-busy]': '!preview.card()' },
  styles: `
    :host {
      --soft: var(--vm-text-2);
      display: flex;
      align-items: start;
      height: 72px;
      margin: var(--vm-4) var(--vm-4) 0;
      border-radius: var(--vm-r-md);
      background: var(--vm-surface-2);
    }
    .card {
      display: grid;
      flex: 1;
      grid-template-columns: min(108px, 30%) minmax(0, 1fr);
      align-items: center;
      gap: var(--vm-5);
      min-width: 0;
      height: 100%;
      overflow: hidden;
      border-radius: inherit;
      text-align: start;
    }
    .picture {
      position: relative;
      display: grid;
      place-items: center;
      width: 100%;
      height: 72px;
      border-radius: 0;
      color: var(--soft);
    }
    .picture:not(.vm-bone) {
      background: var(--vm-hover);
    }
    img {
      width: 100%;
      height: 72px;
      object-fit: cover;
    }
    .vm-play {
      width: 32px;
      height: 32px;
    }
    .lines > * {
      display: block;
    }
    .lines .vm-bone {
      width: 70%;
      height: 10px;
      margin-block: var(--vm-4);
    }
    .lines .vm-bone:first-child {
      width: 45%;
    }
    .link_preview__cancel {
      flex: none;
      margin: var(--vm-2);
    }
  `,
  template: `
    @if (preview.card()?.content; as link) {
      <button type="button" class="card" [attr.data-url]="link.url" (click)="viewer.openLink(link.url ?? '', link.name)">
        @let url = picture() | objectUrl | async;
        <span class="picture">
          @if (url) {
            <img alt="" draggable="false" [src]="url" />
          }
          @if (isFilm()) {
            <span class="vm-play"><app-icon class="vm-icon--sm" [icon]="icons.play" /></span>
          } @else if (!url) {
            <app-icon [icon]="icons.link" />
          }
        </span>
        <span class="lines">
          <span class="link_preview__details_title vm-cut" dir="auto" [appTooltip]="link.name ?? ''">{{ link.name }}</span>
          <span class="link_preview__details_description vm-cut" dir="auto">{{ link.description }}</span>
          <span class="link_preview__details_description vm-cut">{{ link.baseUrl }}</span>
        </span>
      </button>
    } @else {
      <div class="card">
        <span class="picture vm-bone"></span>
        <span class="lines"><span class="vm-bone"></span><span class="vm-bone"></span></span>
      </div>
    }
    <button
      type="button"
      class="vm-icon-button link_preview__cancel"
      appName="Remove link preview"
      (click)="preview.cancelLinkPreview()"
    >
      <app-icon class="vm-icon--sm" [icon]="icons.remove" />
    </button>
  `,
})
export class ComposerLink {
  protected readonly preview = inject(LinkPreview);
  protected readonly viewer = inject(MediaViewer);
  private readonly loader = inject(MediaLoader);

  protected readonly icons = { link: linkOutline, play, remove: closeOutline };
  protected readonly isFilm = computed(() => isYoutubeVideoUrl(this.preview.card()?.content.url));
  protected readonly picture = computed(() => {
    const { picture = null, keptOf } = this.preview.card() ?? {};
    return keptOf && hasThumbnail(keptOf) ? this.loader.thumbnail(keptOf) : picture;
  });
}
