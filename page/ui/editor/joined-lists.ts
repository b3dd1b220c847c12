import { Extension } from '@tiptap/core';
import type { Node } from '@tiptap/pm/model';
import { Plugin } from '@tiptap/pm/state';

interface PlacedList {
  list: Node;
  place: number;
  /** Right below another list that begins alike, as the second half of a list that was split. */
  isHalf: boolean;
}

/** A list that was left in its middle is one again, and counts on, when what stood there is gone. */
export const JoinedLists = Extension.create({
  name: 'joinedLists',
  addProseMirrorPlugins: () => [
    new Plugin({
      appendTransaction(_, { doc: before }, { doc, tr }) {
        if (doc === before) return null;
        const apart = new Set(listsIn(before).flatMap(({ list, isHalf }) => (isHalf ? [] : list)));
        for (const { list, place, isHalf } of listsIn(doc)) if (isHalf && apart.has(list)) tr.join(tr.mapping.map(place));
        return tr.docChanged ? tr : null;
      },
    }),
  ],
});

function listsIn(doc: Node): PlacedList[] {
  const lists: PlacedList[] = [];
  doc.descendants((node, place, parent, index) => {
    const isList = node.type.name === 'bulletList' || node.type.name === 'orderedList';
    if (isList) lists.push({ list: node, place, isHalf: !!parent?.maybeChild(index - 1)?.sameMarkup(node) });
    return !node.isTextblock;
  });
  return lists;
}
