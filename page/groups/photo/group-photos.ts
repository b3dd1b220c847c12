import { inject, Injectable } from '@angular/core';
import { PhotoUploadService } from '@media';
import { KeyedQueue } from '@relay/keyed-queue';
import { GroupRequests } from '../group-requests';
import type { CroppedImage } from './image-cropper-modal.component';

export const PHOTO_FAILURE = 'Group photo setting failed.';

@Injectable({ providedIn: 'root' })
export class GroupPhotos {
  private readonly photoUpload = inject(PhotoUploadService);
  private readonly requests = inject(GroupRequests);

  /** The back end shows the photo that arrives last, so none overtakes an earlier one. */
  private readonly uploads = new KeyedQueue();

  /** Tells whether the photo was stored. The back end gives it its address and announces that to the members. */
  async handleGroupImageUpload(groupId: string, crop: CroppedImage): Promise<boolean> {
    return !!(await this.requests.attempt(this.upload(groupId, crop), PHOTO_FAILURE));
  }

  upload(groupId: string, { picture, format }: CroppedImage): Promise<{ success: boolean }> {
    return this.uploads.run(groupId, async () => {
      const { url } = await this.photoUpload.getPresignedUploadUrlForGroupPhoto(groupId, `${Date.now()}.${format}`);
      if (url) await this.photoUpload.uploadPhotoInPresignUrl(url, picture);
      return { success: !!url };
    });
  }
}
