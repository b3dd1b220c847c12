import { TestBed } from '@angular/core/testing';
import { RelayMessageType } from '@core/records';
import { MqttConnectorService } from '@relay/connection/mqtt-connector.service';
import { PingPongService } from '@relay/connection/ping-pong.service';
import { PayloadProcessorService } from '@relay/dispatch/payload-processor.service';
import { setUpDirectory } from '../testing/test-directory';
import { PhoneQueries } from './phone-queries.service';

afterEach(() => vi.useRealTimers());

it('pings a silent phone, asks again at its first pong, and leaves it alone once it has told everything', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] });
  const { versionTable } = setUpDirectory().db;
  const publish = vi.spyOn(TestBed.inject(MqttConnectorService), 'publishToRelayUpstream').mockReturnValue();
  const sentSinceLastLook = () => publish.mock.calls.splice(0).map(([{ messageType, queryType }]) => queryType || messageType);
  const pong = () => {
    TestBed.inject(PingPongService).clearPingerAndVariables();
    TestBed.inject(PayloadProcessorService).pongPayload$.next({ messageType: RelayMessageType.pong });
  };

  TestBed.inject(PhoneQueries).start();
  vi.advanceTimersByTime(30_000);
  expect([...new Set(sentSinceLastLook())]).toEqual(['CONTACT', 'PING']);

  pong();
  pong();
  expect(sentSinceLastLook()).toEqual(['CONTACT', 'PING']);

  await versionTable.noteHoldings({ hasContacts: true });
  vi.advanceTimersByTime(15_000);
  pong();
  expect(sentSinceLastLook()).toEqual(['PING', 'CONVERSATION', 'PING']);

  await versionTable.noteHoldings({ hasConversations: true });
  pong();
  vi.advanceTimersByTime(60_000);
  expect(sentSinceLastLook()).toEqual([]);
});
