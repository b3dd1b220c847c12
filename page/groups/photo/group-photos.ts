import { inject, Injectable } from '@angular/core';
import { PhotoUploadService } from '@media';
import { GroupRequests } from '../group-requests';
import type { CroppedImage } from './image-cropper-modal.component';

export const PHOTO_FAILURE = 'Group photo setting failed.';

@Injectable({ providedIn: 'root' })
export class GroupPhotos {
  private readonly photoUpload = inject(PhotoUploadService);
  private readonly requests = inject(GroupRequests);

  /** Tells whether the photo was stored. The back end gives it its address and announces that to the members. */
  async handleGroupImageUpload(groupId: string, crop: CroppedImage): Promise<boolean> {
    return !!(await this.requests.attempt(this.upload(groupId, crop), PHOTO_FAILURE));
  }

  async upload(groupId: string, { picture, format }: CroppedImage): Promise<{ success: boolean }> {
    const { url } = await this.photoUpload.getPresignedUploadUrlForGroupPhoto(groupId, `${Date.now()}.${format}`);
    if (url) await this.photoUpload.uploadPhotoInPresignUrl(url, picture);
    return { success: !!url };
  }
}
