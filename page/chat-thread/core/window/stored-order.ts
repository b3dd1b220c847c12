import type { RelayJson } from '@core/records';

/** The key in whose order the store and the window hold a column's messages. */
export function sortKeyOf(message: RelayJson): string {
  return message.sortingId ?? '';
}

/** Rows with equal keys keep their order. */
export function inStoredOrder<Row extends () => RelayJson>(rows: readonly Row[]): Row[] {
  return [...rows].sort((a, b) => {
    const [first, second] = [sortKeyOf(a()), sortKeyOf(b())];
    return Number(first > second) - Number(first < second);
  });
}
