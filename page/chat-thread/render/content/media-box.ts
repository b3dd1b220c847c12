import { AsyncPipe } from '@angular/common';
import { ChangeDetectionStrategy, Component, computed, inject, input, linkedSignal } from '@angular/core';
import { isUploadUnfinished, MessageContentType, type RelayJson } from '@core/records';
import { AttachmentPipe, AttachmentThumbPipe, sameFiles, UploadProgressStatusUiComponent } from '@media';
import { Icon } from '@ui/icon';
import { imageOutline, play } from 'ionicons/icons';
import { ColumnActions } from '../../core';
import { MediaHydration } from '../media-hydration';
import { pictureBoxOf } from './content-layout';
import { MediaMark } from './media-mark';

/** A picture, a GIF or a video, in a box that has its final size from the start. */
@Component({
  selector: 'app-media-box',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [AsyncPipe, AttachmentPipe, AttachmentThumbPipe, Icon, MediaMark, UploadProgressStatusUiComponent],
  host: {
    class: 'vm-media',
    '[style.aspect-ratio]': 'box().width / box().height',
  },
  styleUrl: './media-box.css',
  templateUrl: './media-box.html',
})
export class MediaBox {
  readonly message = input.required<RelayJson>();

  private readonly hydration = inject(MediaHydration);
  private readonly actions = inject(ColumnActions);

  protected readonly icons = { picture: imageOutline, play };
  protected readonly files = sameFiles(this.message);
  protected readonly box = computed(() => pictureBoxOf(this.message()));
  protected readonly isVideo = computed(() => this.message().contentType === MessageContentType.video);
  protected readonly isGif = computed(() => this.message().contentType === MessageContentType.giphy);
  protected readonly isUploading = computed(() => isUploadUnfinished(this.message()));
  protected readonly isTroubled = computed(() => !!this.message().errorOccured || this.hydration.isRetrying(this.message()));

  /** The file has arrived whole, but is of a kind that can't be shown here. */
  protected readonly isPictureUnreadable = linkedSignal({ source: this.files, computation: () => false });

  protected onPress(event: MouseEvent): void {
    if (this.hydration.hasFailed(this.message())) void this.hydration.retryMedia(this.message());
    else this.actions.handleMessagePrimaryAction(this.message(), event);
  }
}
