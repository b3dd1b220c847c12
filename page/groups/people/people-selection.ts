import { computed, signal } from '@angular/core';
import type { User } from '@core/records';

/** Who is ticked in a list, in the order of their ticking. */
export class PeopleSelection {
  private readonly ticked = signal<readonly User[]>([]);

  /** As they are known now. */
  readonly people = computed(() => this.ticked().flatMap((person) => this.currentRecordOf(person) ?? []));
  readonly linkIds = computed<ReadonlySet<string>>(() => new Set(this.people().map(({ linkId }) => linkId)));

  /** Somebody for whom `currentRecordOf` has no record can't be chosen any more, and drops out. */
  constructor(private readonly currentRecordOf: (person: User) => User | undefined) {}

  set(people: readonly User[]): void {
    this.ticked.set(people);
  }

  toggle(person: User): void {
    const others = this.ticked().filter(({ linkId }) => linkId !== person.linkId);
    this.ticked.set(this.linkIds().has(person.linkId) ? others : [...others, person]);
  }
}
