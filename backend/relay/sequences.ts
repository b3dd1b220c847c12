/*
 * Keeps one number per account in the store, fed by the message publications that the relay lets
 * through. It only ever rises, so late or repeated messages change nothing.
 */
import type { Accounts } from '../directory/accounts';
import type { Groups } from '../directory/groups';
import type { Store, Table } from '../store';
import type { Publication } from './relay';

/** The highest sequence id that has passed in each account's traffic. */
export class Sequences {
  private readonly highest: Table<number>;

  constructor(
    store: Store,
    private readonly accounts: Accounts,
    private readonly groups: Groups,
  ) {
    this.highest = store.table('sequences');
  }

  of(linkId: string): number {
    return this.highest.get(linkId) ?? 0;
  }

  raise(linkId: string, sequenceId: number): void {
    if (sequenceId > this.of(linkId)) this.highest.set(linkId, sequenceId);
  }

  /**
   * The sender's own account is raised along with the receivers. Other topics and ids that are no
   * safe integers are ignored.
   */
  observe({ sender, id, suffix, payload: { sequenceId } }: Publication): void {
    if ((suffix !== 'inbox' && suffix !== 'ginbox') || !Number.isSafeInteger(sequenceId)) return;
    const receivers = suffix === 'inbox' ? [this.accounts.device(id)!.linkId] : this.groups.get(id).members;
    for (const linkId of [sender.linkId, ...receivers]) this.raise(linkId, sequenceId as number);
  }
}
