import { computed, signal, type WritableSignal } from '@angular/core';
import { isTombstone, type RelayJson } from '@core/records';
import { inStoredOrder } from './stored-order';

/** All attachments of one thread, in the order of their sending. A deleted one leaves no trace. */
export class ThreadAttachments {
  private readonly byId = signal<ReadonlyMap<string, WritableSignal<RelayJson>>>(new Map());

  readonly rows = computed(() => [...this.byId().values()]);

  find(messageId: string): WritableSignal<RelayJson> | undefined {
    return this.byId().get(messageId);
  }

  /** Adds them, or brings their copies up to date. Gives those that are new. */
  take(messages: RelayJson[]): RelayJson[] {
    const entered = messages.filter((message) => !isTombstone(message) && !this.find(message.messageId));
    const hasMoved = messages.some(({ messageId, sortingId }) => this.find(messageId)?.().sortingId !== sortingId);
    for (const message of messages) {
      if (isTombstone(message)) this.drop(message.messageId);
      else this.find(message.messageId)?.set(message);
    }
    if (hasMoved) {
      const rows = inStoredOrder([...this.rows(), ...entered.map((message) => signal(message))]);
      this.byId.set(new Map(rows.map((row) => [row().messageId, row])));
    }
    return entered;
  }

  drop(messageId: string): void {
    if (this.find(messageId)) this.byId.update((rows) => new Map([...rows].filter(([id]) => id !== messageId)));
  }

  clear(): void {
    if (this.byId().size > 0) this.byId.set(new Map());
  }
}
