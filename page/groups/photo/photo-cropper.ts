import { Injectable, inject } from '@angular/core';
import { Overlays } from '@ui/overlays';
import type { CroppedImage } from './image-cropper-modal.component';

const DIALOG_ID = 'image-cropper';

@Injectable({ providedIn: 'root' })
export class PhotoCropper {
  private readonly overlays = inject(Overlays);

  /** Lets the person crop a photo. Answers nothing when that is given up, or another photo is being cropped. */
  async presentImageCropperModal(file: File, failureText?: string): Promise<CroppedImage | undefined> {
    const { ImageCropperModalComponent } = await import('./image-cropper-modal.component');
    if (this.overlays.isModalOpen(DIALOG_ID)) return undefined;
    const dialog = this.overlays.open<CroppedImage>(ImageCropperModalComponent, {
      id: DIALOG_ID,
      cssClass: 'image_cropper_modal',
      ariaLabel: 'Crop photo',
      inputs: { file, ...(failureText && { failureText }) },
    });
    return (await dialog.didDismiss).data;
  }
}
