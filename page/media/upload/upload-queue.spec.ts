import { TestBed } from '@angular/core/testing';
import { getUnfinishedUploads, setUnfinishedUploads } from '@core/device/stored-keys';
import { MqttConnectorService } from '@relay/connection/mqtt-connector.service';
import { AttachmentRows } from './attachment-rows';
import { UploadQueue } from './upload-queue';

it('after a restart, takes up every message that can be read, and holds none for being under way that cannot', async () => {
  setUnfinishedUploads('damaged,readable');
  const unfinished = (messageId: string) =>
    messageId === 'damaged' ? Promise.reject(new Error('damaged')) : Promise.resolve({ messageId });
  TestBed.configureTestingModule({
    providers: [
      { provide: AttachmentRows, useValue: { unfinished } },
      { provide: MqttConnectorService, useValue: {} },
    ],
  });
  const uploads = TestBed.inject(UploadQueue);
  const start = vi.fn().mockResolvedValue(undefined);

  await uploads.resume(start);

  expect(start.mock.calls).toEqual([[{ messageId: 'readable' }]]);
  expect(uploads.isUnderWay('damaged')).toBe(false);
  expect(getUnfinishedUploads()).toBeFalsy();
});
