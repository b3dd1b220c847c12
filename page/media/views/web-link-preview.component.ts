import { AsyncPipe } from '@angular/common';
import { ChangeDetectionStrategy, Component, computed, inject, input, linkedSignal } from '@angular/core';
import { addressOf } from '@core/files/attachment-transfer';
import { coerceToString } from '@core/messages/content-json';
import { contentOf, MediaType, type RelayJson } from '@core/records';
import { ShellBridge } from '@core/shell/shell-bridge';
import { AppUtils } from '@core/utils';
import { Icon } from '@ui/icon';
import { Tooltip } from '@ui/tooltip';
import { linkOutline, play } from 'ionicons/icons';
import { AttachmentThumbPipe, sameFiles } from '../loading/media-pipes';

/** The card of a link in a message: picture, title, description and site. Pressing it opens the link in the browser. */
@Component({
  selector: 'web-link-preview',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [AsyncPipe, AttachmentThumbPipe, Icon, Tooltip],
  host: {
    class: 'link_preview_root',
    role: 'link',
    tabindex: '0',
    '(click)': 'onUrlPreviewClick()',
    '(keydown.enter)': 'onUrlPreviewClick()',
  },
  styles: `
    .link_preview__thumb {
      display: grid;
      place-items: center;
      aspect-ratio: 2 / 1;
      color: var(--soft);
      background: var(--vm-hover);
    }
    .link_preview__thumb > :is(img, .vm-bone) {
      position: absolute;
      inset: 0;
      height: 100%;
      border-radius: 0;
      object-position: top;
    }
    .link_preview__youtube_badge {
      position: absolute;
      right: var(--vm-5);
      bottom: var(--vm-5);
      padding: 1px var(--vm-4);
      border-radius: var(--vm-r-full);
      font: var(--vm-type-caption);
      color: var(--vm-on-ink);
      background: var(--vm-picture-plate);
    }
  `,
  template: `
    @if (hasThumb()) {
      @let url = files() | attachmentThumb | async;
      <div class="link_preview__thumb">
        @if (url === null) {
          <span class="vm-bone"></span>
        } @else if (url && !thumbLoadFailed()) {
          <img alt="Link preview thumbnail" draggable="false" [src]="url" (error)="thumbLoadFailed.set(true)" />
          @if (isYoutubeLink()) {
            <span class="vm-play"><app-icon [icon]="icons.play" /></span>
            <span class="link_preview__youtube_badge">YouTube</span>
          }
        } @else {
          <app-icon [icon]="icons.link" />
        }
      </div>
    }
    <div class="link_preview__details">
      @let link = details();
      <div class="link_preview__details_title vm-cut" dir="auto" [appTooltip]="link.title">{{ link.title }}</div>
      <div class="link_preview__details_description vm-cut" dir="auto" [appTooltip]="link.description">
        {{ link.description }}
      </div>
      <div class="link_preview__details_description vm-cut" [appTooltip]="address()">{{ link.site }}</div>
    </div>
  `,
})
export class WebLinkPreviewComponent {
  readonly message = input.required<RelayJson>();

  private readonly shellBridge = inject(ShellBridge);

  protected readonly icons = { link: linkOutline, play };
  protected readonly files = sameFiles(this.message);
  protected readonly hasThumb = computed(() => !!addressOf(this.files(), MediaType.thumb));
  protected readonly thumbLoadFailed = linkedSignal({ source: this.files, computation: () => false });
  protected readonly address = computed(() => resolvePreviewUrl(this.message()));
  protected readonly isYoutubeLink = computed(() => AppUtils.isYoutubeVideoUrl(this.address()));
  protected readonly details = computed(() => {
    const { name, description, baseUrl } = contentOf(this.message());
    return { title: coerceToString(name), description: coerceToString(description), site: coerceToString(baseUrl) };
  });

  protected onUrlPreviewClick(): void {
    const address = this.address();
    if (address) this.shellBridge.openInBrowser(address);
  }
}

/** A card hides where it leads, so it leads into a private network only when the message's text shows that address too. */
export function resolvePreviewUrl(message: RelayJson): string | null {
  const given = coerceToString(contentOf(message).url).trim();
  const address = given.startsWith('//') ? `https:${given}` : given;
  const isShown = coerceToString(message.msg).split(/\s+/).includes(given);
  return /^https?:\/\//i.test(address) && (AppUtils.isValidUrl(address) || isShown) ? address : null;
}
