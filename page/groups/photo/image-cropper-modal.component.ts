import { ChangeDetectionStrategy, Component, effect, inject, input, signal, viewChild } from '@angular/core';
import { showable } from '@core/files/pictures';
import { FocusOnShow } from '@ui/focus-on-show';
import { IconButton } from '@ui/icon-button';
import { Icon } from '@ui/icon';
import { OverlayHandle } from '@ui/overlays';
import { checkmarkOutline, closeOutline } from 'ionicons/icons';
import { ImageCropperComponent, type LoadedImage } from 'ngx-image-cropper';

export interface CroppedImage {
  picture: Blob;
  format: 'jpeg';
}

const MIN_SIDE_PX = 400;
/** The largest place for such a photo is 200 px wide, on a screen that may have three dots for each. */
const MAX_SIDE_PX = 600;

/** Cuts a square out of a picture. Closes with a `CroppedImage`, or without data when it is given up. */
@Component({
  selector: 'app-image-cropper-modal',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [FocusOnShow, Icon, ImageCropperComponent, IconButton],
  host: { class: 'vm-dialog', '[class.vm-dialog--ask]': 'invalidImage()' },
  templateUrl: './image-cropper-modal.component.html',
  styles: `
    .stage {
      display: grid;
      place-items: center;
      flex: 0 1 400px;
      overflow: hidden;
    }
    image-cropper {
      max-height: min(380px, 100vh - 140px);
      padding: 0;
      line-height: 0;
      --cropper-outline-color: var(--vm-scrim);
    }
    .stage > * {
      grid-area: 1 / 1;
    }
  `,
})
export class ImageCropperModalComponent {
  readonly file = input.required<File>();
  /** Shown when the file is no picture that can be read. */
  readonly failureText = input("Couldn't set group photo.");

  protected readonly handle = inject<OverlayHandle<CroppedImage>>(OverlayHandle);
  protected readonly icons = { close: closeOutline, done: checkmarkOutline };
  protected readonly isImageCropperLoaded = signal(false);
  protected readonly invalidImage = signal(false);
  protected readonly minSide = signal(0);
  protected readonly maxSide = MAX_SIDE_PX;
  /** The file in a form that can be shown, once it is known to be a picture: the cropper reports any other as a fault of the program. */
  protected readonly picture = signal<File | undefined>(undefined);
  private readonly cropper = viewChild.required(ImageCropperComponent);

  constructor() {
    effect(() => void this.open(this.file()));
  }

  /** Asked for more than a small picture has, the cropper would give up the square. */
  protected fitMinSide({ original: { size } }: LoadedImage): void {
    this.minSide.set(Math.min(MIN_SIDE_PX, size.width, size.height));
  }

  private async open(file: File): Promise<void> {
    const image = new Image();
    try {
      const picture = await showable(file);
      image.src = URL.createObjectURL(picture);
      await image.decode();
      this.picture.set(new File([picture], file.name, { type: picture.type }));
    } catch {
      this.invalidImage.set(true);
    }
    URL.revokeObjectURL(image.src);
  }

  protected async done(): Promise<void> {
    const picture = (await this.cropper().crop('blob'))?.blob;
    if (picture) await this.handle.dismiss({ picture, format: 'jpeg' });
    else this.invalidImage.set(true);
  }
}
