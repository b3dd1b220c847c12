import { TestBed } from '@angular/core/testing';
import { PhotoUploadService } from '@media';
import { GroupRequests } from '../group-requests';
import { GroupPhotos } from './group-photos';

test('a photo that is chosen while another is going up comes after that one, also when that fails', async () => {
  const arrived: string[] = [];
  const photoUpload = {
    getPresignedUploadUrlForGroupPhoto: () => Promise.resolve({ url: 'https://storage.example/photo' }),
    uploadPhotoInPresignUrl: async (_: string, picture: Blob) => {
      const name = await picture.text();
      if (name === 'first') await new Promise((resolve) => setTimeout(resolve, 50));
      arrived.push(name);
      if (name === 'first') throw new Error('refused');
    },
  };
  TestBed.configureTestingModule({
    providers: [
      { provide: PhotoUploadService, useValue: photoUpload },
      { provide: GroupRequests, useValue: {} },
    ],
  });
  const photos = TestBed.inject(GroupPhotos);
  const uploads = ['first', 'second'].map((name) => photos.upload('design', { picture: new Blob([name]), format: 'jpeg' }));
  expect((await Promise.allSettled(uploads)).map(({ status }) => status)).toEqual(['rejected', 'fulfilled']);
  expect(arrived).toEqual(['first', 'second']);
});
