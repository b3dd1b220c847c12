import { HttpClient } from '@angular/common/http';
import { Injectable, inject } from '@angular/core';
import { environment } from '@core/environment';
import { firstValueFrom } from 'rxjs';

/** Other photos wait for one that hangs. A cropped one is small. */
const TIMEOUT_MS = 60_000;

/** Uploads profile photos, which, unlike attachments, are stored unencrypted. Failed requests reject. */
@Injectable({ providedIn: 'root' })
export class PhotoUploadService {
  private readonly http = inject(HttpClient);

  getPresignedUploadUrlForUserPhoto(fileId: string): Promise<{ url?: string }> {
    return this.getUploadUrl('/user', fileId);
  }

  getPresignedUploadUrlForGroupPhoto(groupId: string, fileId: string): Promise<{ url?: string }> {
    return this.getUploadUrl(`/group/${encodeURIComponent(groupId)}`, fileId);
  }

  async uploadPhotoInPresignUrl(url: string, picture: Blob): Promise<void> {
    await firstValueFrom(this.http.put(url, picture, { responseType: 'text', timeout: TIMEOUT_MS }));
  }

  private getUploadUrl(ownerPath: string, fileId: string): Promise<{ url?: string }> {
    const address = `${environment.apiBaseUrl}${ownerPath}/avatar/presigned-upload`;
    return firstValueFrom(this.http.get<{ url?: string }>(address, { params: { file_id: fileId }, timeout: TIMEOUT_MS }));
  }
}
