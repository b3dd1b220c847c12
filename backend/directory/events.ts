import { randomUUID } from 'node:crypto';
import { type EventData, type EventType, parseMqttTopic } from '@core/records';
import type { Relay } from '../relay/relay';
import type { Accounts, Device } from './accounts';

/** Announces changes to the devices, a moment after the request that made them has been answered. */
export class Events {
  private readonly waiting = new Map<NodeJS.Timeout, () => void>();

  constructor(
    private readonly accounts: Accounts,
    private readonly relay: Relay,
    private readonly delay = 300,
  ) {}

  /** Steps run in the order in which they were given. */
  later(step: () => void): void {
    const timer = setTimeout(() => {
      this.waiting.delete(timer);
      step();
    }, this.delay);
    this.waiting.set(timer, step);
  }

  /** Runs what is waiting, so that stopping loses no event. */
  flush(): void {
    for (const [timer, step] of this.waiting) {
      clearTimeout(timer);
      this.waiting.delete(timer);
      step();
    }
  }

  toDevices(devices: Device[], type: EventType, data: EventData): void {
    const event = { id: randomUUID(), time: Date.now(), type, data };
    this.later(() => devices.forEach(({ userId }) => this.relay.publish(parseMqttTopic('events', userId), event)));
  }

  toPeople(linkIds: string[], type: EventType, data: EventData): void {
    this.toDevices(this.registeredDevicesOf(linkIds), type, data);
  }

  /** To a group or team, see `publishToCircle`. */
  toCircle(id: string, linkIds: string[], type: EventType, data: EventData): void {
    const time = Date.now();
    this.later(() => this.publishToCircle(id, linkIds, type, data, time));
  }

  /** At once: on the topic of the group or team, and singly to those devices of the people that don't listen there. */
  publishToCircle(id: string, linkIds: string[], type: EventType, data: EventData, time: number): void {
    const event = { id: randomUUID(), time, type, data };
    const topic = parseMqttTopic('events', id);
    const unreached = this.registeredDevicesOf(linkIds).filter((device) => !this.relay.isSubscribed(device, topic));
    this.relay.publish(topic, event);
    for (const { userId } of unreached) this.relay.publish(parseMqttTopic('events', userId), event);
  }

  /** Ends the people's subscriptions to a group or team, after the events that are under way. */
  shutOut(id: string, linkIds: string[]): void {
    this.later(() => this.registeredDevicesOf(linkIds).forEach((device) => this.relay.dropSubscriptions(device, id)));
  }

  registeredDevicesOf(linkIds: string[]): Device[] {
    return [...new Set(linkIds)].flatMap((linkId) => this.accounts.devicesOf(linkId)).filter((device) => device.registration);
  }
}
