import { removeControlCharactersRegex } from './text-patterns';

/** How many people one request adds or looks up. */
const MAX_CHUNK = 20;

export enum SortOrder {
  ascending = 'asc',
  descending = 'desc',
}

/** Without repeats, each item at its first place. */
export function getUniqueItems<Item>(list: Iterable<Item>): Item[] {
  return [...new Set(list)];
}

export function getParticipantsChunksList<Item>(list: readonly Item[], size = MAX_CHUNK): Item[][] {
  return Array.from({ length: Math.ceil(list.length / size) }, (_, index) => list.slice(index * size, (index + 1) * size));
}

/** Ascending; equal ones keep their order. */
export function sortedBy<Item>(list: readonly Item[], keyOf: (item: Item) => string | number): Item[] {
  return list
    .map((item) => ({ item, key: keyOf(item) }))
    .sort((a, b) => (a.key < b.key ? -1 : Number(a.key > b.key)))
    .map(({ item }) => item);
}

const collator = new Intl.Collator(undefined, { sensitivity: 'base' });

/** People or chats, as one looks them up: case, accents and invisible characters don't count. */
export function sortedByName<Item extends { fullName?: string | null }>(
  list: readonly Item[],
  nameOf = ({ fullName }: Item) => fullName,
): Item[] {
  return list
    .map((item) => ({ item, key: (nameOf(item) ?? '').replace(removeControlCharactersRegex, '').trim() }))
    .sort((a, b) => collator.compare(a.key, b.key))
    .map(({ item }) => item);
}

/** The place of the item with that value in a list that is sorted by `key`; -1 when there is none. */
export function binarySearchInDataList<Item, Key extends keyof Item>(
  list: readonly Item[],
  value: Item[Key],
  order: SortOrder,
  key: Key,
): number {
  let [first, last] = [0, list.length - 1];
  while (first <= last) {
    const middle = Math.floor((first + last) / 2);
    const found = list[middle][key];
    if (found === value) return middle;
    if (order === SortOrder.ascending ? found < value : found > value) first = middle + 1;
    else last = middle - 1;
  }
  return -1;
}
