import { Injectable, type WritableSignal, computed, inject, signal } from '@angular/core';
import { UserService } from '@account/directory/user.service';
import { LoggerService } from '@core/logging/logger.service';
import type { RestUser, User } from '@core/records';
import { ClosingWork } from '@core/state/closing-work';
import { UserState } from '@core/state/user-state';
import type { CroppedImage } from '@groups';
import { PhotoUploadService } from '@media';
import { KeyedQueue } from '@relay/keyed-queue';
import { Toasts } from '@ui/overlays';
import { firstValueFrom } from 'rxjs';

const TOAST_MS = 2000;

type ProfileUpdate = Partial<Pick<RestUser, 'full_name' | 'announcement'>>;

/** The own profile and its changes. A change shows at once; a refused text is taken back. Closing the page cancels none. */
@Injectable({ providedIn: 'root' })
export class OwnProfile {
  private readonly users = inject(UserState);
  private readonly loggerService = inject(LoggerService);
  private readonly photoUpload = inject(PhotoUploadService);
  private readonly toasts = inject(Toasts);
  private readonly userService = inject(UserService);
  private readonly closingWork = inject(ClosingWork);

  /** No text overtakes an earlier one, and no photo. */
  private readonly changes = new KeyedQueue();
  private readonly unconfirmedName = signal<string | undefined>(undefined);
  private readonly unconfirmedAnnouncement = signal<string | undefined>(undefined);

  /** The record under the link id stands for the person, whichever device changed it last. */
  readonly userInfo = computed(
    () => this.users.getUserFromState(this.users.getCurrentUserLinkId()) ?? this.users.getCurrentUserInfo(),
  );
  readonly name = computed(() => this.unconfirmedName() ?? this.userInfo()?.serverName ?? this.userInfo()?.fullName ?? '');
  readonly announcement = computed(() => this.unconfirmedAnnouncement() ?? this.userInfo()?.announcement ?? '');
  readonly photo = computed(() => this.userInfo()?.photo);

  async load(): Promise<void> {
    await this.userService.getUserDetails(this.users.getCurrentUserLinkId() || this.users.getCurrentUserId());
    if (!this.userInfo()) this.loggerService.warn('UserProfileComponent: no profile information returned for current user');
  }

  rename(name: string): Promise<void> {
    const fields = { fullName: name, serverName: name };
    return this.change(this.unconfirmedName, name, 'Could not change your name', { full_name: name }, fields);
  }

  announce(announcement: string): Promise<void> {
    const fields = { announcement };
    return this.change(this.unconfirmedAnnouncement, announcement, 'Could not change your announcement', fields, fields);
  }

  /** The back end gives the stored photo its address and announces it. It shows at once, so a quit gives it the time to leave. */
  async handleUserAvatarUpload(crop: CroppedImage): Promise<void> {
    try {
      await this.closingWork.holdBriefly(this.changes.run('photo', () => this.upload(crop)));
    } catch (error) {
      return this.report('User photo setting failed.', error);
    }
    if (!this.name()) return;
    await this.send(() => ({ full_name: this.name() })).catch((error) =>
      this.loggerService.error('OwnProfile: no profile update after the photo', error),
    );
  }

  private async upload({ picture, format }: CroppedImage): Promise<void> {
    const { url } = await this.photoUpload.getPresignedUploadUrlForUserPhoto(`${Date.now()}.${format}`);
    if (!url) throw new Error('no upload address');
    await this.photoUpload.uploadPhotoInPresignUrl(url, picture);
  }

  private async change(
    shown: WritableSignal<string | undefined>,
    text: string,
    failure: string,
    request: ProfileUpdate,
    fields: Partial<User>,
  ): Promise<void> {
    shown.set(text);
    await this.send(() => request, fields).catch((error) => this.report(failure, error));
    // A later edit may be on its way by now.
    if (shown() === text) shown.set(undefined);
  }

  private send(request: () => ProfileUpdate, fields?: Partial<User>): Promise<void> {
    return this.changes.run('texts', async () => {
      const before = this.userInfo();
      await firstValueFrom(this.userService.updateUserProfile(request()));
      // An event has overtaken the answer, and may tell of a later change on another device.
      if (fields && this.userInfo() === before) this.remember(fields);
    });
  }

  private remember(fields: Partial<User>): void {
    for (const id of [this.users.getCurrentUserId(), this.users.getCurrentUserLinkId()]) {
      const user = this.users.getUserFromState(id);
      if (user) this.users.setOrUpdateUserInState(id, { ...user, ...fields }, false);
    }
  }

  private report(text: string, error: unknown): void {
    this.loggerService.error(`OwnProfile: ${text}`, error);
    this.toasts.presentToast(text, TOAST_MS);
  }
}
