import { TestBed } from '@angular/core/testing';
import { UserService } from '@account/directory/user.service';
import { ClosingWork } from '@core/state/closing-work';
import { PhotoUploadService } from '@media';
import { OwnProfile } from './own-profile';

it('holds a quit until the photo that was just chosen is up', async () => {
  const steps: string[] = [];
  const photoUpload = {
    getPresignedUploadUrlForUserPhoto: () => Promise.resolve({ url: 'https://storage/photo' }),
    uploadPhotoInPresignUrl: async () => {
      await new Promise((resolve) => setTimeout(resolve));
      steps.push('photo is up');
    },
  };
  const providers = [
    { provide: PhotoUploadService, useValue: photoUpload },
    { provide: UserService, useValue: {} },
  ];
  TestBed.configureTestingModule({ providers });
  void TestBed.inject(OwnProfile).handleUserAvatarUpload({ picture: new Blob(), format: 'jpeg' });
  await TestBed.inject(ClosingWork).done();
  expect(steps).toEqual(['photo is up']);
});
