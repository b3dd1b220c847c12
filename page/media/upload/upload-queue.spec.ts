import { TestBed } from '@angular/core/testing';
import type { RelayJson } from '@core/records';
import { testMessage } from '@db/testing/rows';
import { ConnectionState } from '@relay/connection/connection-state';
import { MqttConnectorService } from '@relay/connection/mqtt-connector.service';
import { NEVER } from 'rxjs';
import { AttachmentRows } from './attachment-rows';
import { UploadQueue } from './upload-queue';

it('no file waits for one that was sent after it, even if that is ready first and hangs', async () => {
  const published: string[] = [];
  const rows = {
    noLongerWaiting: () => NEVER,
    writableConversationOf: () => undefined,
    complete: ({ messageId }: RelayJson) => Promise.resolve(published.push(messageId)),
  };
  TestBed.configureTestingModule({
    providers: [
      { provide: AttachmentRows, useValue: rows },
      { provide: ConnectionState, useValue: { mqttConnectionStatus$: NEVER } },
      { provide: MqttConnectorService, useValue: {} },
    ],
  });
  const queue = TestBed.inject(UploadQueue);
  const places = [1, 2, 3, 4, 5, 6, 7, 8, 9];
  for (const place of places) {
    const isSlow = place < 5;
    const run = () => (isSlow ? Promise.resolve({}) : new Promise<never>(() => undefined));
    const prepare = async () => {
      if (isSlow) await new Promise((isReady) => setTimeout(isReady));
      return { bytes: 1, run };
    };
    queue.start(testMessage(place), { isQueued: true, prepare });
  }
  await expect.poll(() => published).toEqual(['m001', 'm002', 'm003', 'm004']);
});
