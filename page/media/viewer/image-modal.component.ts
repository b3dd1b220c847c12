import { AsyncPipe } from '@angular/common';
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
import { environment } from '@core/environment';
import { fileKeyOf } from '@core/files/attachment-transfer';
import { getUpdatedHeightAndWidth } from '@core/files/media-rules';
import { KeyboardOwner, ShortcutRank } from '@ui/keyboard';
import { formatBytes } from '@core/messages/content-json';
import { contentOf, isTombstone, type RelayJson } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { extractYoutubeVideoId } from '@core/utils/youtube';
import { DbOperationService } from '@db/db-operation.service';
import { ContentPrefetch } from '@relay/incoming/content-prefetch';
import { OverlayHandle, Overlays } from '@ui/overlays';
import { IconButton } from '@ui/icon-button';
import { chatbubbleEllipsesOutline } from 'ionicons/icons';
import { filter, merge } from 'rxjs';
import { FileDownloadService } from '../downloads/file-download.service';
import { hasThumbnail } from '../loading/media-loader';
import { AttachmentThumbPipe } from '../loading/media-pipes';
import { Playback } from '../playback/playback';
import { type ImagePreviewInput, previewInputOf } from './image-preview-input';
import { PreviewHeader } from './preview-header';
import { PreviewMedia } from './preview-media';
import { PreviewThread } from './preview-thread';
import type { ThreadPanel } from './thread-panel';
import { YoutubeFrame } from './youtube/youtube-frame';
import { ImageZoomModalComponent } from './zoom/image-zoom-modal.component';

const FLASH_MS = 450;
const ZOOM_ID = 'image-zoom-modal';

/** The full-window viewer. While it is open it takes other media in place; the one it shows already only makes it flash. */
@Component({
  selector: 'app-image-modal',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [AsyncPipe, AttachmentThumbPipe, PreviewHeader, PreviewThread, YoutubeFrame, IconButton],
  providers: [PreviewMedia],
  templateUrl: './image-modal.component.html',
  styleUrl: './image-modal.component.css',
})
export class ImageModalComponent {
  readonly preview = input.required<ImagePreviewInput>();
  readonly threadPanel = input<ThreadPanel>();

  protected readonly media = inject(PreviewMedia);
  protected readonly playback = inject(Playback);
  protected readonly downloads = inject(FileDownloadService);
  private readonly handle = inject(OverlayHandle);
  private readonly overlays = inject(Overlays);
  private readonly dialogs = inject(AccountDialogs);
  private readonly prefetch = inject(ContentPrefetch);
  private readonly keyboard = inject(KeyboardOwner);

  private readonly videoPlayer = viewChild<ElementRef<HTMLVideoElement>>('videoPlayer');
  private readonly youtubePlayer = viewChild(YoutubeFrame);

  protected readonly chatIcon = chatbubbleEllipsesOutline;
  protected readonly shown = linkedSignal(() => this.preview(), { equal: isSameMedia });
  protected readonly offersThread = computed(
    () => !!this.shown().msg && !!this.threadPanel() && !environment.featureFlags.hidePreviewSidebar,
  );
  protected readonly threadSidebarVisible = linkedSignal({ source: this.offersThread, computation: () => false });
  protected readonly videoId = computed(() => extractYoutubeVideoId(this.shown().youtubeUrl));
  /** It may have to be fetched, which takes a while. */
  protected readonly film = computed(() => (this.shown().isVideo ? this.shown().msg : undefined));
  /** Some films are nothing but sound. */
  protected readonly hasPicture = computed(() => {
    const film = this.film();
    return !!film && hasThumbnail(film);
  });
  protected readonly filmSize = computed(() => {
    const { width, height, size } = contentOf(this.film() ?? {});
    return { width, height, bytes: formatBytes(size) };
  });
  protected readonly percentage = computed(() => this.prefetch.percentageOf(this.film()));
  protected readonly isMediaPanePinged = signal(false);
  /** The file has arrived whole, but is of a kind that can't be shown here. */
  protected readonly isUnreadable = linkedSignal({ source: this.shown, computation: () => false });
  protected readonly notice = computed(() => {
    if (this.media.isTooLarge()) return 'This picture is too large to be shown';
    return this.isUnreadable() ? 'This file cannot be shown here' : '';
  });
  /** A small GIF is no smaller here than in its bubble. */
  protected readonly leastGifSize = computed(() => {
    const { height, width } = contentOf(this.shown().msg ?? {});
    return getUpdatedHeightAndWidth(Number(height) || undefined, Number(width) || undefined);
  });

  constructor() {
    effect(() => {
      const shown = this.shown();
      untracked(() => void this.media.loadMediaPreview(shown));
    });
    effect((onCleanup) => {
      this.isMediaPanePinged.set(this.preview() !== untracked(this.shown));
      const timer = setTimeout(() => this.isMediaPanePinged.set(false), FLASH_MS);
      onCleanup(() => clearTimeout(timer));
    });
    this.media.failed$.pipe(takeUntilDestroyed()).subscribe(() => void this.showErrorPopover());
    this.keyboard.addShortcut(ShortcutRank.Overlay, (event) => this.isForPlayer(event) && this.handlePlayerKey(event));

    // The thread beside the picture may edit or delete its message, and may lead to a conversation or a profile beneath the viewer.
    inject(DbOperationService)
      .messageTable.onMessageDbChanges()
      .pipe(takeUntilDestroyed())
      .subscribe((message) => this.follow(message));
    const dataShareService = inject(DataShareService);
    const { selectConvoFromShareFileModal$, sendMessageRequested$, userProfileRequested$ } = dataShareService;
    const deleted$ = dataShareService.singleMessageDelete$.pipe(filter((id) => id === this.shown().msg?.messageId));
    merge(deleted$, selectConvoFromShareFileModal$, sendMessageRequested$, userProfileRequested$)
      .pipe(takeUntilDestroyed())
      .subscribe(() => void this.handle.dismiss());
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

  private follow(message: RelayJson): void {
    if (message.messageId !== this.shown().msg?.messageId) return;
    const preview = isTombstone(message) ? null : previewInputOf(message);
    if (preview) this.shown.set(preview);
    else void this.handle.dismiss();
  }

  private async showErrorPopover(): Promise<void> {
    const failed = this.shown();
    // Somebody may be writing in the thread beside it.
    await this.keyboard.pause();
    if (this.shown() !== failed || !this.overlays.isModalOpen(this.handle.id)) return;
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

/** A new caption or flag must not restart a player. */
function isSameMedia(a: ImagePreviewInput, b: ImagePreviewInput): boolean {
  if (!a.msg || a.msg.messageId !== b.msg?.messageId || a.youtubeUrl !== b.youtubeUrl) return false;
  return fileKeyOf(a.msg) === fileKeyOf(b.msg) && a.msg.uploadStatus === b.msg.uploadStatus;
}
