import { ChangeDetectionStrategy, Component, effect, inject, input, model, signal } from '@angular/core';
import { cameraOutline } from 'ionicons/icons';
import { Avatar } from '@ui/avatar';
import { Icon } from '@ui/icon';
import type { CroppedImage } from './image-cropper-modal.component';
import { PhotoCropper } from './photo-cropper';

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

  private readonly cropper = inject(PhotoCropper);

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
    const crop = file && (await this.cropper.presentImageCropperModal(file, this.failureText()));
    if (crop) this.crop.set(crop);
  }
}
