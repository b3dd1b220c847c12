import {
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  type ElementRef,
  inject,
  input,
  linkedSignal,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { AccountDialogs } from '@account/dialogs/account-dialogs.service';
import { AlertType } from '@account/dialogs/alert-type';
import { KeyDispatcher, KeyRank } from '@core/keyboard';
import { contentOf } from '@core/records';
import { AppUtils } from '@core/utils';
import { OverlayHandle, Overlays } from '@ui/overlays';
import type { ImagePreviewInput } from './image-preview-input';
import { ImageZoomModalComponent } from './image-zoom-modal.component';
import { PreviewHeader } from './preview-header';
import { PreviewMedia } from './preview-media';
import { YoutubeFrame } from './youtube/youtube-frame';

const FLASH_MS = 450;
const ZOOM_ID = 'image-zoom-modal';

/** The full-window viewer. While it is open it takes other media in place; the one it shows already only makes it flash. */
@Component({
  selector: 'app-image-modal',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [PreviewHeader, YoutubeFrame],
  providers: [PreviewMedia],
  templateUrl: './image-modal.component.html',
  styleUrl: './image-modal.component.css',
})
export class ImageModalComponent {
  readonly preview = input.required<ImagePreviewInput>();

  protected readonly media = inject(PreviewMedia);
  private readonly handle = inject(OverlayHandle);
  private readonly overlays = inject(Overlays);
  private readonly dialogs = inject(AccountDialogs);

  private readonly videoPlayer = viewChild<ElementRef<HTMLVideoElement>>('videoPlayer');
  private readonly youtubePlayer = viewChild(YoutubeFrame);

  protected readonly shown = computed(() => this.preview(), { equal: isSameMedia });
  protected readonly videoId = computed(() => AppUtils.extractYoutubeVideoId(this.shown().youtubeUrl));
  protected readonly isMediaPanePinged = signal(false);
  /** The file has arrived whole, but is of a kind that can't be shown here. */
  protected readonly isUnreadable = linkedSignal({ source: this.shown, computation: () => false });
  /** A small GIF is no smaller here than in its bubble. */
  protected readonly leastGifSize = computed(() => {
    const { height, width } = contentOf(this.shown().msg ?? {});
    return AppUtils.getUpdatedHeightAndWidth(Number(height) || undefined, Number(width) || undefined);
  });

  constructor() {
    effect(() => {
      const shown = this.shown();
      untracked(() => void this.media.loadMediaPreview(shown));
    });
    effect((onCleanup) => {
      this.isMediaPanePinged.set(this.preview() !== this.shown());
      const timer = setTimeout(() => this.isMediaPanePinged.set(false), FLASH_MS);
      onCleanup(() => clearTimeout(timer));
    });
    this.media.failed$.pipe(takeUntilDestroyed()).subscribe(() => void this.showErrorPopover());
    inject(KeyDispatcher).register(KeyRank.Overlay, (event) => this.isForPlayer(event) && this.handlePlayerKey(event));
  }

  /** The second press of the double click that opened the viewer does not close it again. */
  protected backdropMouseDown(event: MouseEvent): void {
    if (event.button !== 0 || event.detail > 1 || event.target !== event.currentTarget) return;
    // Otherwise the press would take the focus that closing gives back.
    event.preventDefault();
    void this.handle.dismiss();
  }

  protected zoom(event: Event): void {
    if (event instanceof MouseEvent && event.button !== 0) return;
    event.preventDefault();
    if (this.overlays.isModalOpen(ZOOM_ID)) return;
    const inputs = { imageSrc: this.media.imageSrc() };
    this.overlays.open(ImageZoomModalComponent, { id: ZOOM_ID, cssClass: ZOOM_ID, ariaLabel: 'Zoomed picture', inputs });
  }

  private async showErrorPopover(): Promise<void> {
    const failed = this.shown();
    await this.dialogs.alert(AlertType.genericError);
    if (this.shown() === failed) await this.handle.dismiss();
  }

  private isForPlayer({ target, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
    const isInThread = target instanceof Element && !!target.closest('chat-thread');
    return this.overlays.getTop() === this.handle && !isInThread && !(ctrlKey || metaKey || altKey);
  }

  /** A video that has the focus takes Space by itself. */
  private handlePlayerKey(event: KeyboardEvent): boolean {
    const video = this.videoPlayer()?.nativeElement;
    if (!video) return this.youtubePlayer()?.handleKey(event) ?? false;
    if (event.code !== 'Space' || event.target === video) return false;
    if (event.repeat) return true;
    if (video.paused) video.play().catch(() => undefined);
    else video.pause();
    return true;
  }
}

function isSameMedia({ msg: a }: ImagePreviewInput, { msg: b }: ImagePreviewInput): boolean {
  return !!a && a.messageId === b?.messageId && a.modifyAt === b.modifyAt;
}
