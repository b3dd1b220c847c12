import { inject, Injectable } from '@angular/core';
import { showable } from '@core/files/pictures';
import { LoggerService } from '@core/logging/logger.service';
import { ScreenPreferences } from '@core/preferences';
import { MessageContentType, type RelayJson } from '@core/records';
import { ShellBridge } from '@core/shell/shell-bridge';
import { isYoutubeVideoUrl } from '@core/utils/youtube';
import { KeyboardOwner } from '@ui/keyboard';
import { Overlays } from '@ui/overlays';
import { kindOfFile, previewOf } from '../upload/preparation/chosen-files';
import { type ImagePreviewInput, previewInputOf } from './image-preview-input';
import type { ThreadPanel } from './thread-panel';
import { alwaysOpensInBrowser } from './youtube/youtube-settings';

const MODAL_ID = 'image-preview-modal';

/** Opens pictures, GIFs, videos and YouTube links over the whole window. The viewer's code is loaded when first needed. */
@Injectable({ providedIn: 'root' })
export class MediaViewer {
  private readonly keyboard = inject(KeyboardOwner);
  private readonly overlays = inject(Overlays);
  private readonly preferences = inject(ScreenPreferences);
  private readonly shellBridge = inject(ShellBridge);
  private readonly loggerService = inject(LoggerService);

  private threadPanel?: ThreadPanel;

  /** From now on the viewer can show a message's thread beside its picture. */
  offerThreads(threadPanel: ThreadPanel): void {
    this.threadPanel = threadPanel;
  }

  /** False when the message has nothing for the viewer. A file whose upload has failed counts, but opens nothing. */
  openMessage(message: RelayJson): boolean {
    const preview = previewInputOf(message);
    if (preview && (preview.youtubeUrl || message.uploadStatus !== 'failed')) void this.show(preview);
    return !!preview;
  }

  /**
   * For a file that was chosen for sending: a picture or film itself, of a document its first page. It opens above a viewer
   * that is open, whose thread may be where it waits. Among many large photos that takes seconds, and whoever writes on isn't disturbed.
   */
  async openChosenFile(file: File): Promise<void> {
    const mayOpen = this.keyboard.claim();
    const [kind, preview] = [kindOfFile(file), await previewOf(file)];
    if (!preview) return;
    const isVideo = kind === MessageContentType.video;
    const whole = isVideo || kind === MessageContentType.image ? await showable(file).catch(() => preview) : preview;
    if (!mayOpen()) return;
    const previewSrc = URL.createObjectURL(whole);
    await this.show({ previewSrc, fileName: file.name, isVideo });
    URL.revokeObjectURL(previewSrc);
  }

  /** For a link's card: a YouTube video plays in the viewer, unless the person prefers the browser, where all else opens. */
  openLink(address: string, title?: string, msg?: RelayJson): void {
    if (!isYoutubeVideoUrl(address) || alwaysOpensInBrowser(this.preferences)) return this.shellBridge.openInBrowser(address);
    void this.show({ youtubeUrl: address, msg, fileName: title || 'YouTube' });
  }

  /** Resolves when the viewer that it has opened is closed. */
  private async show(preview: ImagePreviewInput): Promise<void> {
    try {
      const { ImageModalComponent } = await import('./image-modal.component');
      const top = this.overlays.getTop('modal');
      if (top?.id.startsWith(MODAL_ID) && !preview.previewSrc) return top.setInput('preview', preview);
      await this.overlays.open(ImageModalComponent, {
        id: `${MODAL_ID}-${preview.msg?.messageId ?? `preview-${Date.now()}`}`,
        cssClass: MODAL_ID,
        ariaLabel: 'Media preview',
        inputs: { preview, threadPanel: this.threadPanel },
      }).didDismiss;
    } catch (error) {
      this.loggerService.error('MediaViewer: could not open', error);
      if (preview.youtubeUrl) this.shellBridge.openInBrowser(preview.youtubeUrl);
    }
  }
}
