import { ChangeDetectionStrategy, Component, DestroyRef, effect, inject, input, model, signal } from '@angular/core';
import { cameraOutline } from 'ionicons/icons';
import { Avatar } from '@ui/avatar';
import { Icon } from '@ui/icon';
import { Overlays } from '@ui/overlays';
import type { CroppedImage } from './image-cropper-modal.component';

const CROPPER_ID = 'image-cropper';

/** A large photo that is pressed to choose and crop another. Its content is the caption. */
@Component({
  selector: 'app-photo-chooser',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar, Icon],
  template: `
    <button type="button" [class]="kind()" [class.is-empty]="invites() && !cropUrl()" (click)="chooser.click()">
      <app-avatar [kind]="kind()" [name]="name()" [picture]="cropUrl() ?? picture()" />
      <span class="cover"
        ><app-icon class="vm-icon--lg" [icon]="camera" /><span><ng-content /></span
      ></span>
    </button>
    <input #chooser id="fileUpload" type="file" accept="image/*" hidden (change)="onFileChange(chooser)" />
  `,
  styles: `
    :host {
      display: grid;
      justify-content: center;
    }
    button {
      position: relative;
      display: grid;
      border-radius: 50%;
    }
    button.group {
      border-radius: 24px;
    }
    app-avatar {
      --size: var(--photo-size, 200px);
      border-radius: inherit;
    }
    .cover {
      position: absolute;
      inset: 0;
      display: grid;
      place-content: center;
      justify-items: center;
      gap: var(--vm-2);
      border-radius: inherit;
      font: var(--vm-type-strong);
      color: var(--vm-on-ink);
      background: var(--vm-picture-plate);
      opacity: 0;
      transition: opacity var(--vm-fast);
    }
    button:is(:hover, :focus-visible, .is-empty) .cover {
      opacity: 1;
    }
    .is-empty app-avatar {
      visibility: hidden;
    }
    .is-empty .cover {
      font: var(--vm-type-label);
      color: var(--vm-accent-text);
      background: var(--vm-accent-soft);
    }
  `,
})
export class PhotoChooser {
  readonly kind = input<'person' | 'group'>('group');
  readonly name = input<string>();
  readonly picture = input<string | null>();
  /** Shows the caption in place of a picture until one is chosen. */
  readonly invites = input(false);
  /** Shown when the file is no picture that can be read. */
  readonly failureText = input<string>();
  /** What was chosen. It stands in for the picture. */
  readonly crop = model<CroppedImage>();

  private readonly overlays = inject(Overlays);
  private readonly destroyRef = inject(DestroyRef);

  protected readonly camera = cameraOutline;
  protected readonly cropUrl = signal<string | undefined>(undefined);

  constructor() {
    effect((onCleanup) => {
      const crop = this.crop();
      const url = crop && URL.createObjectURL(crop.picture);
      this.cropUrl.set(url);
      if (url) onCleanup(() => URL.revokeObjectURL(url));
    });
  }

  protected async onFileChange(chooser: HTMLInputElement): Promise<void> {
    const file = chooser.files?.[0];
    // So that the same file counts as a change the next time.
    chooser.value = '';
    const crop = file && (await this.presentImageCropperModal(file));
    if (crop) this.crop.set(crop);
  }

  /** Nothing comes of it when it is given up, or another photo is being cropped. It closes with whatever the photo is for. */
  private async presentImageCropperModal(file: File): Promise<CroppedImage | undefined> {
    const { ImageCropperModalComponent } = await import('./image-cropper-modal.component');
    if (this.destroyRef.destroyed || this.overlays.isModalOpen(CROPPER_ID)) return undefined;
    const failureText = this.failureText();
    const dialog = this.overlays.open<CroppedImage>(ImageCropperModalComponent, {
      id: CROPPER_ID,
      cssClass: 'image_cropper_modal',
      ariaLabel: 'Crop photo',
      inputs: { file, ...(failureText && { failureText }) },
    });
    this.destroyRef.onDestroy(() => void dialog.dismiss());
    return (await dialog.didDismiss).data;
  }
}
