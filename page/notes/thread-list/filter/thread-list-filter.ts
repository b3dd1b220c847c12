import { inject, Injectable, signal } from '@angular/core';
import type { ThreadFilter } from '@core/records';
import { UserState } from '@core/state/user-state';

export type PeopleField = 'senders' | 'assignedTo' | 'followers';
export type FilterRecord = Required<ThreadFilter>;

/** What narrows one thread list. Every change makes a new record, upon which the list starts over. */
@Injectable()
export class ThreadListFilter {
  private readonly users = inject(UserState);
  private readonly record = signal(this.defaults());
  private readonly isApplied = signal(false);

  readonly threadsFilter = this.record.asReadonly();
  /** From the first change until the filters are cleared. */
  readonly filterApplied = this.isApplied.asReadonly();
  /** Once asked for, the label field stays for as long as the list. */
  readonly isLabelInputShown = signal(false);

  onFilterChange(change: Partial<FilterRecord> = {}): void {
    this.record.update((record) => ({ ...record, ...change }));
    this.isApplied.set(true);
  }

  clearFilters(): void {
    this.record.set(this.defaults());
    this.isApplied.set(false);
  }

  onStatusCheckboxChange(status: number): void {
    this.onFilterChange({ statusList: toggled(this.record().statusList, status) });
  }

  onPriorityCheckboxChange(priority: FilterRecord['priorityList'][number]): void {
    this.onFilterChange({ priorityList: toggled(this.record().priorityList, priority) });
  }

  addPeople(field: PeopleField, people: readonly { linkId: string }[]): void {
    const linkIds = new Set([...this.record()[field], ...people].map(({ linkId }) => linkId));
    this.onFilterChange({ [field]: [...linkIds].map((linkId) => ({ linkId })) });
  }

  removePerson(field: PeopleField, linkId: string): void {
    this.onFilterChange({ [field]: this.record()[field].filter((person) => person.linkId !== linkId) });
  }

  /** One at most. The followers were chosen for the former one, and go. */
  setConversation(id: string | undefined): void {
    this.onFilterChange({ conversations: id ? [{ id }] : [], followers: [] });
  }

  addNewLabel(text: string): void {
    const [label, { labels }] = [text.trim(), this.record()];
    if (label && !labels.includes(label)) this.onFilterChange({ labels: [...labels, label] });
  }

  removeLabel(label: string): void {
    this.onFilterChange({ labels: this.record().labels.filter((other) => other !== label) });
  }

  private defaults(): FilterRecord {
    return {
      type: 'ALL',
      statusList: [],
      conversations: [],
      senders: [],
      assignedTo: [],
      followers: [],
      priorityList: [],
      labels: [],
      DUE_TODAY: false,
      OVERDUE: false,
      FOLLOWING: false,
      selfLinkId: this.users.getCurrentUserLinkId(),
      hasReplies: false,
    };
  }
}

function toggled<Value>(values: Value[], value: Value): Value[] {
  return values.includes(value) ? values.filter((other) => other !== value) : [...values, value];
}
