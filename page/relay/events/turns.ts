import { Injectable } from '@angular/core';
import { KeyedQueue } from '../keyed-queue';

/**
 * The order of what waits for the back end. An event about a group, a team or a conversation counts from its place on, so a
 * message there comes after the events before it and before the later ones. It holds up no other message, save what the same
 * device has written there since.
 */
@Injectable({ providedIn: 'root' })
export class Turns {
  private readonly events = new KeyedQueue();
  private readonly messages = new KeyedQueue();
  /** By conversation: settles with all of its messages that are under way. */
  private readonly underWay = new Map<string, Promise<unknown>>();

  isBusy(conversationId: string): boolean {
    return this.events.isBusy(conversationId) || this.underWay.has(conversationId);
  }

  /** Whether a message has to wait for an event, or for one that its author has written there before. */
  holdsUp(conversationId: string, author: string): boolean {
    return this.events.isBusy(conversationId) || this.messages.isBusy(author);
  }

  followEvent(conversationId: string, job: () => Promise<void>): Promise<void> {
    const before = this.underWay.get(conversationId);
    return this.events.run(conversationId, async () => {
      await before;
      await job();
    });
  }

  /** The author's key is one for each conversation in which he writes. */
  takeMessage(conversationId: string, author: string, job: () => Promise<void>): Promise<void> {
    const before = this.events.idle(conversationId);
    const taking = this.messages.run(author, () => before.then(job));
    const underWay = Promise.allSettled([this.underWay.get(conversationId), taking]).then(() => {
      if (this.underWay.get(conversationId) === underWay) this.underWay.delete(conversationId);
    });
    this.underWay.set(conversationId, underWay);
    return taking;
  }
}
