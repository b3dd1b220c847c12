import { computed, signal } from '@angular/core';

const PAGE_SIZE = 50;

/** The values of a row that get a chip. A peer's note can hold enough to stall the page, so a long list comes in portions. */
export class ChipPages<Value> {
  private readonly limit = signal(PAGE_SIZE);

  readonly shown = computed(() => this.values().slice(0, this.limit()));
  readonly hiddenCount = computed(() => this.values().length - this.shown().length);

  constructor(private readonly values: () => readonly Value[]) {}

  showMore(): void {
    this.limit.update((limit) => limit + PAGE_SIZE);
  }
}
