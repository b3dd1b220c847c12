import { type AckAggregate, quoteOf, QuoteType } from '@core/records';
import type { Switches } from '../control/switches';
import type { Publication } from '../relay/relay';
import type { Store, Table } from '../store';
import type { CountsChannel } from './counts-channel';

/** Link ids. Whoever has read is no longer among the `delivered`. */
export interface Tally {
  groupId?: string;
  read: string[];
  delivered: string[];
}

const NOBODY: Tally = { read: [], delivered: [] };

/** Counts the people who have received and read each message, from the receipts that pass the relay. */
export class Counts {
  private readonly tallies: Table<Tally>;

  constructor(
    store: Store,
    private readonly channel: CountsChannel,
    private readonly switches: Switches,
  ) {
    this.tallies = store.table('tallies');
  }

  of(messageId: string): AckAggregate {
    const { read, delivered } = this.tallies.get(messageId) ?? NOBODY;
    const isLower = this.switches.is('counts', 'lower');
    const shown = (people: string[]) => (isLower ? Math.max(0, people.length - 1) : people.length);
    return { message_id: messageId, read: shown(read), delivered: shown(delivered) };
  }

  set(messageId: string, tally: Tally): void {
    this.tallies.set(messageId, tally);
  }

  forgetGroup(groupId: string): void {
    this.tallies.deleteWhere((tally) => tally.groupId === groupId);
  }

  observe({ sender, id, suffix, payload }: Publication): void {
    const { messageId } = payload;
    if (typeof messageId !== 'string') return;
    if (suffix === 'ginbox') {
      const { quoteType } = quoteOf(payload);
      if (quoteType === QuoteType.edited || quoteType === QuoteType.deleted) this.tallies.delete(messageId);
    }
    if ((suffix !== 'read' && suffix !== 'delivered') || payload['msgOriginatorLinkId'] === sender.linkId) return;
    const groupId = payload['groupId'] === id ? id : undefined;
    this.count(messageId, sender.linkId, suffix, groupId);
    if (!groupId) return;
    const aggregate = this.of(messageId);
    this.channel.publish(id, aggregate);
    if (this.switches.is('counts', 'repeated')) this.channel.publish(id, aggregate);
  }

  private count(messageId: string, linkId: string, kind: 'read' | 'delivered', groupId?: string): void {
    const tally = this.tallies.get(messageId) ?? NOBODY;
    if (tally.read.includes(linkId) || tally[kind].includes(linkId)) return;
    const delivered = tally.delivered.filter((other) => other !== linkId);
    this.set(messageId, { ...tally, groupId, delivered, [kind]: [...tally[kind], linkId] });
  }
}
