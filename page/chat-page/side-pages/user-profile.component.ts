import { ChangeDetectionStrategy, Component, computed, inject, output } from '@angular/core';
import { PhotoCropper } from '@groups/index';
import { Avatar } from '@ui/avatar';
import { Icon } from '@ui/icon';
import { cameraOutline } from 'ionicons/icons';
import { OwnProfile } from './own-profile';
import { ProfileFieldComponent } from './profile-field.component';
import { SidePageComponent } from './side-page.component';

/** Shows and changes what others see of the person: photo, name and announcement. */
@Component({
  selector: 'user-profile',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar, Icon, ProfileFieldComponent, SidePageComponent],
  providers: [OwnProfile],
  templateUrl: './user-profile.component.html',
  styleUrl: './user-profile.component.css',
})
export class UserProfileComponent {
  readonly back = output();

  private readonly cropper = inject(PhotoCropper);
  protected readonly profile = inject(OwnProfile);
  protected readonly camera = cameraOutline;
  /** The account's number with its plus, or its e-mail address. */
  protected readonly phoneOrEmail = computed(() => this.profile.userInfo()?.phone?.replace(/^\+?(\d+)$/, '+$1'));

  constructor() {
    void this.profile.load();
  }

  protected async onFileChange(chooser: HTMLInputElement): Promise<void> {
    const file = chooser.files?.[0];
    // Emptied, so that the same file can be chosen again.
    chooser.value = '';
    const photo = file && (await this.cropper.presentImageCropperModal(file, "Couldn't set your photo."));
    if (photo) await this.profile.handleUserAvatarUpload(photo);
  }
}
