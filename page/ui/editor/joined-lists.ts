import { Extension } from '@tiptap/core';
import { isHistoryTransaction } from '@tiptap/pm/history';
import type { Node } from '@tiptap/pm/model';
import { Plugin, type Transaction } from '@tiptap/pm/state';

interface PlacedList {
  list: Node;
  place: number;
  parent: Node | null;
  /** Right below another list that it goes on, or that begins alike. */
  isHalf: boolean;
}

/** A list that one leaves in its middle counts on below, and is one again when what stood there is gone. */
export const JoinedLists = Extension.create({
  name: 'joinedLists',
  // The rest of a list that was split, whatever becomes of the numbers above it meanwhile.
  addGlobalAttributes: () => [
    { types: ['orderedList'], attributes: { isSplitOff: { default: false, rendered: false, parseHTML: () => false } } },
  ],
  addProseMirrorPlugins: () => [
    new Plugin({
      appendTransaction(transactions, { doc: before }, { doc, tr }) {
        if (doc === before || transactions.some(isHistoryTransaction)) return null;
        const [former, lists] = [before, doc].map(listsIn);
        countOn(former, lists, tr);
        const apart = new Set(former.flatMap(({ list, isHalf }) => (isHalf ? [] : list)));
        for (const { list, place, isHalf } of lists) if (isHalf && apart.has(list)) tr.join(tr.mapping.map(place));
        return tr.docChanged ? tr : null;
      },
    }),
  ],
});

function listsIn(doc: Node): PlacedList[] {
  const lists: PlacedList[] = [];
  doc.descendants((node, place, parent, index) => {
    const isList = node.type.name === 'bulletList' || node.type.name === 'orderedList';
    const above = parent?.maybeChild(index - 1);
    if (isList) lists.push({ list: node, place, parent, isHalf: !!above && (above.sameMarkup(node) || goesOn(above, node)) });
    return !node.isTextblock;
  });
  return lists;
}

const numberBelow = ({ attrs, childCount }: Node) => Number(attrs['start']) + childCount;
const goesOn = (above: Node, list: Node) =>
  list.type.name === 'orderedList' &&
  above.type === list.type &&
  (list.attrs['isSplitOff'] === true || numberBelow(above) === list.attrs['start']);

/** Or the dates in it would change. */
function countOn(former: PlacedList[], lists: PlacedList[], tr: Transaction): void {
  const origins = new Map(former.flatMap(({ list }) => list.children.map((item) => [item, list])));
  const halves = new Map<Node, PlacedList>();
  for (const half of lists) {
    const { list, place, parent } = half;
    const origin = origins.get(list.firstChild!);
    if (!origin || list.type.name !== 'orderedList') continue;
    const above = halves.get(origin);
    // Items that came below another one count from 1.
    if (above?.parent === parent && list.sameMarkup(origin))
      tr.setNodeAttribute(place, 'start', numberBelow(above.list)).setNodeAttribute(place, 'isSplitOff', true);
    halves.set(origin, half);
  }
}
