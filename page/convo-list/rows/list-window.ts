/** Picks the few items of a long list that are worth drawing. */
import type { ConvoListItem } from './sections';

/** In pixels. The list gives its items these heights, so that it knows where each would lie without drawing it. */
export const ITEM_HEIGHTS: Record<ConvoListItem['type'], number> = {
  row: 66,
  label: 36,
  button: 26,
  duplicatesToggle: 26,
};

export interface ListWindow {
  /** Each with the room of the items that were left out before it. */
  drawn: { item: ConvoListItem; gap: number }[];
  /** Of all items, drawn or not. */
  totalHeight: number;
}

/** The items that reach into a stretch of the list, and those of the kept keys wherever they lie. */
export function windowOf(items: readonly ConvoListItem[], top: number, height: number, keptKeys: readonly unknown[]): ListWindow {
  // The list may just have become shorter than it was scrolled.
  const totalHeight = items.reduce((sum, { type }) => sum + ITEM_HEIGHTS[type], 0);
  const from = Math.min(top, totalHeight - height);
  const drawn: ListWindow['drawn'] = [];
  let [offset, drawnTo] = [0, 0];
  for (const item of items) {
    const end = offset + ITEM_HEIGHTS[item.type];
    if ((end > from && offset < from + height) || keptKeys.includes(item.key)) {
      drawn.push({ item, gap: offset - drawnTo });
      drawnTo = end;
    }
    offset = end;
  }
  return { drawn, totalHeight };
}
