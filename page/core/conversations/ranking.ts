import { SortOrder } from '../utils/lists';

/** Places an item; one without a key is left out. */
export type KeyOf<Item> = (item: Item) => string | number | undefined;

/** Keeps items in the order of their keys. Only those that have changed are asked for theirs again, however many there are. */
export class Ranking<Item> {
  private readonly changed = new Set<Item>();
  private readonly keys = new Map<Item, string | number>();
  private list: readonly Item[] = [];

  constructor(
    private readonly keyOf: KeyOf<Item>,
    private readonly order: SortOrder,
  ) {}

  /** To be called when the key of an item may be another one. */
  follow(item: Item): void {
    this.changed.add(item);
  }

  /** The same list as before when none has another key. */
  current(): readonly Item[] {
    const moved = [...this.changed].filter((item) => this.keyOf(item) !== this.keys.get(item));
    this.changed.clear();
    if (moved.length > 0) {
      const list = [...this.list];
      for (const item of moved) if (this.keys.delete(item)) list.splice(list.indexOf(item), 1);
      for (const item of moved) this.insert(item, list);
      this.list = list;
    }
    return this.list;
  }

  private insert(item: Item, list: Item[]): void {
    const key = this.keyOf(item);
    if (key === undefined) return;
    this.keys.set(item, key);
    let [first, end] = [0, list.length];
    while (first < end) {
      const middle = Math.floor((first + end) / 2);
      const other = this.keys.get(list[middle])!;
      if (this.order === SortOrder.ascending ? other <= key : other >= key) first = middle + 1;
      else end = middle;
    }
    list.splice(first, 0, item);
  }
}
