import { TestBed } from '@angular/core/testing';
import { ackChannelName } from '@core/records';
import { RelayCredentials } from '../directory';
import { CentrifugalService } from './centrifugal.service';

const CHANNEL = ackChannelName('design');

type Command = Record<string, unknown> & { id: number };

/** A server that accepts every command, and publishes when told to. */
class AgreeableSocket extends EventTarget {
  static last: AgreeableSocket;
  readyState = 1;
  onopen?: () => void;
  onmessage?: (event: { data: string }) => void;

  constructor() {
    super();
    AgreeableSocket.last = this;
    queueMicrotask(() => this.onopen?.());
  }

  send(text: string): void {
    for (const line of text.split('\n')) {
      const { id, ...command } = JSON.parse(line) as Command;
      queueMicrotask(() => this.tell({ id, [Object.keys(command)[0]]: {} }));
    }
  }

  tell(reply: object): void {
    this.onmessage?.({ data: JSON.stringify(reply) });
  }

  close(): void {
    this.readyState = 3;
  }
}

it("goes on delivering a group's receipts when the first of two columns closes", async () => {
  vi.stubGlobal('WebSocket', AgreeableSocket);
  onTestFinished(() => void vi.unstubAllGlobals());
  const credentials = { getWebsocketAcknowledgementUrl: () => 'ws://relay', getWebsocketToken: () => 'token' };
  TestBed.configureTestingModule({ providers: [{ provide: RelayCredentials, useValue: credentials }] });
  const service = TestBed.inject(CentrifugalService);
  const [subscribed, counts] = [vi.fn(), vi.fn()];
  service.subscribed$.subscribe(subscribed);
  service.ackAggregate$.subscribe(counts);

  const [left, right] = [{}, {}];
  for (const column of [left, right]) service.subscribeToChannel(CHANNEL, column);
  await service.init();
  await expect.poll(() => subscribed).toHaveBeenCalledExactlyOnceWith('design');
  service.unSubscribeFromChannel(CHANNEL, left);
  AgreeableSocket.last.tell({ push: { channel: CHANNEL, pub: { data: { message_id: 'm1', read: 1, delivered: 0 } } } });
  await expect.poll(() => counts).toHaveBeenCalled();
});
