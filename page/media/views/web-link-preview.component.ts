/*
 * Draws a link's card and decides where a press on it leads. The message's content passes through
 * resolvePreviewUrl once, and the resulting address serves the press, the site line and the
 * YouTube check alike, so the card names the host it opens. Without an acceptable address the card
 * is still drawn, but a press does nothing. The picture takes its own path: the message's files go
 * through the thumbnail pipe, with a placeholder while the address is awaited and a link icon if
 * there is none or it fails to load.
 */
import { AsyncPipe } from '@angular/common';
import { ChangeDetectionStrategy, Component, computed, inject, input, linkedSignal } from '@angular/core';
import { firstText } from '@core/messages/content-json';
import { contentOf, isUploadUnfinished, type RelayJson } from '@core/records';
import { isValidUrl } from '@core/utils/text-patterns';
import { isYoutubeVideoUrl } from '@core/utils/youtube';
import { Icon } from '@ui/icon';
import { IconButton } from '@ui/icon-button';
import { Overlays } from '@ui/overlays';
import { Tooltip } from '@ui/tooltip';
import { linkOutline, play, settingsOutline } from 'ionicons/icons';
import { hasThumbnail } from '../loading/media-loader';
import { AttachmentThumbPipe, sameFiles } from '../loading/media-pipes';
import { UploadProgressStatusUiComponent } from '../upload/views/upload-progress-status-ui.component';
import { MediaViewer } from '../viewer/media-viewer';
import { openYoutubeSettings } from '../viewer/youtube/youtube-settings';

/** The card of a link in a message: picture, title, description and site. It opens the browser, or for YouTube the viewer. */
@Component({
  selector: 'web-link-preview',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [AsyncPipe, AttachmentThumbPipe, Icon, Tooltip, UploadProgressStatusUiComponent, IconButton],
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
    :host {
      position: relative;
    }
    .link_preview__yt_settings {
      position: absolute;
      z-index: 3;
      top: var(--vm-3);
      left: var(--vm-3);
      color: var(--vm-on-ink);
      background: var(--vm-picture-plate);
      opacity: 0;
    }
    :host(:hover) .link_preview__yt_settings {
      opacity: 0.4;
    }
    :host .link_preview__yt_settings:is(:hover, :focus-visible) {
      opacity: 1;
    }
    /* Without a picture to lie on, it gets room beside the words. */
    .link_preview__yt_settings:has(+ .link_preview__details) {
      inset-inline: auto var(--vm-3);
    }
    .link_preview__yt_settings + .link_preview__details {
      padding-inline-end: 40px;
    }
    .has-failed {
      position: relative;
      padding-inline-end: 52px;
    }
    .has-failed app-upload-progress-status-ui {
      position: absolute;
      inset-block: 0;
      inset-inline-end: var(--vm-5);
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
    @if (isYoutubeLink()) {
      <button
        appIconButton="YouTube preview settings"
        [icon]="icons.settings"
        class="link_preview__yt_settings vm-icon-button--small"
        aria-haspopup="dialog"
        (click)="openSettings($event)"
        (keydown.enter)="$event.stopPropagation()"
      ></button>
    }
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
    <div class="link_preview__details" [class.has-failed]="message().uploadStatus === 'failed'">
      @let link = details();
      <div class="link_preview__details_title vm-cut" dir="auto" [appTooltip]="link.title">{{ link.title }}</div>
      <div class="link_preview__details_description vm-cut" dir="auto" [appTooltip]="link.description">
        {{ link.description }}
      </div>
      <div class="link_preview__details_description vm-cut" [appTooltip]="address()">{{ link.site }}</div>
      @if (link.hasOnlyUrl) {
        <div class="link_preview__details_description link_preview__details_baseurl vm-cut">{{ link.site }}</div>
      }
      @if (isUploading()) {
        <app-upload-progress-status-ui [message]="message()" />
      }
    </div>
  `,
})
export class WebLinkPreviewComponent {
  readonly message = input.required<RelayJson>();

  private readonly viewer = inject(MediaViewer);
  private readonly overlays = inject(Overlays);

  protected readonly icons = { link: linkOutline, play, settings: settingsOutline };
  protected readonly files = sameFiles(this.message);
  protected readonly hasThumb = computed(() => hasThumbnail(this.files()));
  protected readonly isUploading = computed(() => isUploadUnfinished(this.message()));
  /**
   * Falls back to false whenever the files change, so one broken picture does not keep the next
   * from being tried.
   */
  protected readonly thumbLoadFailed = linkedSignal({ source: this.files, computation: () => false });
  /**
   * Null when the link may not be opened. Whoever reads it has to allow for that.
   */
  protected readonly address = computed(() => resolvePreviewUrl(this.message()));
  protected readonly isYoutubeLink = computed(() => isYoutubeVideoUrl(this.address()));
  protected readonly details = computed(() => {
    const { name, description, baseUrl, onlyUrl } = contentOf(this.message());
    const address = this.address();
    return {
      title: name,
      description,
      // Where the card leads, whatever its sender calls it.
      site: address ? new URL(address).hostname : baseUrl,
      hasOnlyUrl: !!onlyUrl,
    };
  });

  protected onUrlPreviewClick(): void {
    const address = this.address();
    // The viewer gets the checked address, not the raw url of the content, which may have been
    // refused.
    if (address) this.viewer.openLink(address, this.details().title, this.message());
  }

  protected openSettings(event: Event): void {
    // The button lies inside the host, whose own click handler would open the link as well. The
    // template stops the Enter key on the button for the same reason.
    event.stopPropagation();
    // The popover is placed at the button itself. The event's target could be the icon within it,
    // and currentTarget is set only while the event is being handled.
    openYoutubeSettings(this.overlays, event.currentTarget as Element);
  }
}

/** A card hides where it leads, so it leads into a private network only when the message's text shows that address too. */
export function resolvePreviewUrl(message: RelayJson): string | null {
  const { url, onlyUrl, baseUrl } = contentOf(message);
  // One address is chosen first and then judged. If it is refused, the other fields are not tried
  // in its place.
  const given = firstText(url, onlyUrl, baseUrl);
  const address = given.startsWith('//') ? `https:${given}` : given;
  const isShown = message.msg.split(/\s+/).includes(given);
  return /^https?:\/\//i.test(address) && URL.canParse(address) && (isValidUrl(address) || isShown) ? address : null;
}
