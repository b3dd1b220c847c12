import { inject, Injectable } from '@angular/core';
import { Subject } from 'rxjs';
import { SealedRows } from './sealed-rows';

/** What counted when an entry arrived. It is kept with an entry that is postponed, since later ones are taken in before it. */
export interface EntryContext {
  readonly conversationId: string;
}

/** A publication as it came from the relay. */
export interface JournalEntry {
  /** Sorts in the order of arrival. */
  readonly id: string;
  readonly topic: string;
  readonly text: string;
  /** Of an envelope that was postponed. */
  readonly plaintext?: string;
  readonly context?: EntryContext;
}

const PREFIX = 'inbox_';
const NUMBER_WIDTH = 16;
/** A write waits for the disk, so a long queue shares them. At worst this many entries are worked off twice. */
const REMOVALS_PER_WRITE = 64;

/**
 * What the relay has handed over and the program has not finished with. It lies in the Signal table, so that an entry goes in
 * the same transaction in which the session that read it moves on.
 */
@Injectable({ providedIn: 'root' })
export class InboxJournal {
  private readonly rows = inject(SealedRows);

  readonly appended$ = new Subject<JournalEntry>();
  /** The relay, or the phone, hands over what it has kept. Settles when that is all. */
  readonly backlog$ = new Subject<Promise<void>>();

  private lastNumber?: number;
  private unwrittenRemovals = 0;

  /**
   * Resolves once the publication is durable: only then may the relay be told that it has arrived. It is worked on at once all
   * the same, since the relay sends it again should the program end before.
   */
  async append(topic: string, text: string): Promise<void> {
    await this.rows.open();
    this.lastNumber = (this.lastNumber ?? this.highestStoredNumber()) + 1;
    const entry = { id: PREFIX + String(this.lastNumber).padStart(NUMBER_WIDTH, '0'), topic, text };
    this.rows.put(entry.id, entry);
    this.appended$.next(entry);
    try {
      await this.rows.flush();
    } catch (error) {
      this.rows.remove(entry.id);
      throw error;
    }
  }

  /** From then on, whatever comes is announced at once. */
  ready(): Promise<void> {
    return this.rows.open();
  }

  /** To be awaited before the entries are asked for. */
  async open(): Promise<void> {
    await this.ready();
    await this.rows.prepare(isEntryId);
  }

  /** Oldest first. */
  entries(): JournalEntry[] {
    return this.ids().flatMap((id) => this.rows.get<JournalEntry>(id) ?? []);
  }

  has({ id }: JournalEntry): boolean {
    return this.rows.get(id) !== undefined;
  }

  /** Written at once. Later entries soon change groups and rights, and after a restart this one is still judged by what it says itself. */
  update(entry: JournalEntry): void {
    this.rows.put(entry.id, entry);
    this.write();
  }

  /** Becomes durable with the next write, together with every change of the sessions made before it. */
  remove({ id }: Pick<JournalEntry, 'id'>): void {
    this.rows.remove(id);
    if (++this.unwrittenRemovals >= REMOVALS_PER_WRITE) this.write();
  }

  write(): void {
    this.unwrittenRemovals = 0;
    void this.rows.flush();
  }

  /** Removes the entries that can no longer be deciphered, and tells how many they were. */
  removeUnreadable(): number {
    const ids = this.rows.unreadableIds.filter(isEntryId);
    this.rows.unreadableIds = this.rows.unreadableIds.filter((id) => !isEntryId(id));
    for (const id of ids) this.remove({ id });
    return ids.length;
  }

  private ids(): string[] {
    return this.rows.ids().filter(isEntryId).sort();
  }

  private highestStoredNumber(): number {
    const highest = [...this.ids(), ...this.rows.unreadableIds.filter(isEntryId)].sort().at(-1);
    return highest ? Number(highest.slice(PREFIX.length)) : 0;
  }
}

function isEntryId(id: string): boolean {
  return id.startsWith(PREFIX);
}
