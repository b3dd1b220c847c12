/*
 * Keeps subscriptions in two directions: a stored topic list per client and, in memory, a set of
 * clients per topic. The constructor rebuilds the sets from the lists, and `subscribe` and
 * `unsubscribe` change both together. Letters wait in a table of their client's own, from
 * `enqueue` until `confirm` gets the same key.
 */
import { randomUUID } from 'node:crypto';
import type { Store, Table } from '../store';

export interface Letter {
  topic: string;
  payload: string;
}

/** The persistent sessions: what each client has subscribed, and what it has not confirmed yet. All of it outlives the process. */
export class Mailboxes {
  private readonly topicLists: Table<string[]>;
  private readonly subscribers = new Map<string, Set<string>>();

  constructor(private readonly store: Store) {
    this.topicLists = store.table('subscriptions');
    for (const [clientId, topics] of this.topicLists.entries())
      topics.forEach((topic) => this.subscribersOf(topic).add(clientId));
  }

  topicsOf(clientId: string): string[] {
    return this.topicLists.get(clientId) ?? [];
  }

  /**
   * Creates the set on first asking and returns the live one, so a caller that changes it changes
   * the index.
   */
  subscribersOf(topic: string): Set<string> {
    if (!this.subscribers.has(topic)) this.subscribers.set(topic, new Set());
    return this.subscribers.get(topic)!;
  }

  subscribe(clientId: string, topic: string): void {
    // Otherwise the topic would stand twice in the stored list.
    if (this.subscribersOf(topic).has(clientId)) return;
    this.subscribersOf(topic).add(clientId);
    this.topicLists.set(clientId, [...this.topicsOf(clientId), topic]);
  }

  unsubscribe(clientId: string, topics: string[]): void {
    // `delete` is true just for topics the client had, so an unsubscribe without effect writes
    // nothing.
    const dropped = topics.filter((topic) => this.subscribersOf(topic).delete(clientId));
    const kept = this.topicsOf(clientId).filter((topic) => !dropped.includes(topic));
    if (dropped.length > 0) this.topicLists.set(clientId, kept);
  }

  /** Gives the key under which the letter waits until it is confirmed. */
  enqueue(clientId: string, letter: Letter): string {
    const key = randomUUID();
    this.queueOf(clientId).set(key, letter);
    return key;
  }

  /** Oldest first. */
  waitingFor(clientId: string): [key: string, letter: Letter][] {
    return this.queueOf(clientId).entries();
  }

  confirm(clientId: string, key: string): void {
    this.queueOf(clientId).delete(key);
  }

  discard(clientId: string): void {
    // Comes first, since it finds the sets through the stored list and may write an empty list,
    // which the next line removes.
    this.unsubscribe(clientId, this.topicsOf(clientId));
    this.topicLists.delete(clientId);
    this.queueOf(clientId).deleteWhere(() => true);
  }

  private queueOf(clientId: string): Table<Letter> {
    return this.store.table(`queue/${clientId}`);
  }
}
