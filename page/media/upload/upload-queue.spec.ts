import { TestBed } from '@angular/core/testing';
import type { RelayJson } from '@core/records';
import { testMessage } from '@db/testing/rows';
import { ConnectionState } from '@relay/connection/connection-state';
import { MqttConnectorService } from '@relay/connection/mqtt-connector.service';
import { NEVER } from 'rxjs';
import { AttachmentRows } from './attachment-rows';
import { UploadQueue } from './upload-queue';

const hang = () => new Promise<never>(() => undefined);

let published: string[];
let queue: UploadQueue;

beforeEach(() => {
  published = [];
  const rows = {
    noLongerWaiting: () => NEVER,
    writableConversationOf: () => undefined,
    complete: ({ messageId }: RelayJson) => Promise.resolve(published.push(messageId)),
    fail: () => Promise.resolve(),
  };
  TestBed.configureTestingModule({
    providers: [
      { provide: AttachmentRows, useValue: rows },
      { provide: ConnectionState, useValue: { mqttConnectionStatus$: NEVER } },
      { provide: MqttConnectorService, useValue: {} },
    ],
  });
  queue = TestBed.inject(UploadQueue);
});

it('no file waits for one that was sent after it, even if that is ready first and hangs', async () => {
  const places = [1, 2, 3, 4, 5, 6, 7, 8, 9];
  for (const place of places) {
    const isSlow = place < 5;
    const run = () => (isSlow ? Promise.resolve({}) : hang());
    const prepare = async () => {
      if (isSlow) await new Promise((isReady) => setTimeout(isReady));
      return { bytes: 1, run };
    };
    queue.start(testMessage(place), { isQueued: true, prepare });
  }
  await expect.poll(() => published).toEqual(['m001', 'm002', 'm003', 'm004']);
});

it('no file waits for one that was stopped, even if that goes on hanging', async () => {
  for (const [place, run] of [
    [1, hang],
    [2, () => Promise.resolve({})],
  ] as const)
    queue.start(testMessage(place), { isQueued: true, prepare: () => Promise.resolve({ bytes: 1, run }) });
  await new Promise((isUnderWay) => setTimeout(isUnderWay));
  await queue.cancelUpload('m001');
  await expect.poll(() => published).toEqual(['m002']);
});
