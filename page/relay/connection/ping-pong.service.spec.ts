import { TestBed } from '@angular/core/testing';
import { MqttConnectorService } from './mqtt-connector.service';
import { PingPongService } from './ping-pong.service';

it('announces a silence once, and asks on until the phone says something', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const publishToRelayUpstream = vi.fn();
  TestBed.configureTestingModule({ providers: [{ provide: MqttConnectorService, useValue: { publishToRelayUpstream } }] });
  const service = TestBed.inject(PingPongService);
  const announced: boolean[] = [];
  service.isPongActive.subscribe((isActive) => announced.push(isActive));

  service.sendPing();
  vi.advanceTimersByTime(9999);
  service.clearPingerAndVariables();
  vi.advanceTimersByTime(60_000);
  expect([announced, publishToRelayUpstream.mock.calls.length]).toEqual([[true, true], 1]);

  service.sendPing();
  vi.advanceTimersByTime(60_000);
  expect([announced, publishToRelayUpstream.mock.calls.length]).toEqual([[true, true, false], 8]);
  service.clearPingerAndVariables();
  vi.advanceTimersByTime(60_000);
  expect([announced, publishToRelayUpstream.mock.calls.length]).toEqual([[true, true, false, true], 8]);
});
