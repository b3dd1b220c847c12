import { TestBed } from '@angular/core/testing';
import { MqttConnectorService, type UpstreamMessage } from './mqtt-connector.service';
import { PingPongService } from './ping-pong.service';

describe('PingPongService', () => {
  const PING_TIME = 1_000_000;
  let service: PingPongService;
  let pingId: string;

  beforeEach(() => {
    vi.useFakeTimers({ now: PING_TIME });
    const connector = { publishToRelayUpstream: ({ messageId }: UpstreamMessage) => (pingId = messageId) };
    TestBed.configureTestingModule({ providers: [{ provide: MqttConnectorService, useValue: connector }] });
    service = TestBed.inject(PingPongService);
  });

  afterEach(() => vi.useRealTimers());

  it.each([
    { repeatsId: true, after: 9999, timestamp: PING_TIME - 60_000, isValid: true },
    { repeatsId: true, after: 10_000, timestamp: PING_TIME + 10_000, isValid: false },
    { repeatsId: false, after: 50, timestamp: PING_TIME + 9999, isValid: true },
    { repeatsId: false, after: 50, timestamp: PING_TIME - 1, isValid: false },
    { repeatsId: false, after: 60_000, timestamp: 0, isValid: true },
  ])('judges the pong %o', ({ repeatsId, after, timestamp, isValid }) => {
    service.sendPing();
    vi.advanceTimersByTime(after);
    expect(service.isPayloadValid({ messageId: repeatsId ? pingId : 'another', timestamp })).toBe(isValid);
  });

  it('announces each silence once, and none for a ping that a pong has followed', () => {
    const announced: boolean[] = [];
    service.isPongActive.subscribe((isActive) => announced.push(isActive));
    const pingAndWait = (ms: number) => {
      service.sendPing();
      vi.advanceTimersByTime(ms);
    };

    pingAndWait(9000);
    service.clearPingerAndVariables();
    pingAndWait(9999);
    expect(announced).toEqual([true]);
    pingAndWait(10_000);
    pingAndWait(10_000);
    expect(announced).toEqual([true, false]);
    service.clearPingerAndVariables();
    pingAndWait(10_000);
    expect(announced).toEqual([true, false, false]);
  });
});
