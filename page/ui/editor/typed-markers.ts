import { Extension, InputRule, textblockTypeInputRule, wrappingInputRule } from '@tiptap/core';

/**
 * The marker of an item, typed where the editor has put one already: it takes that one's place. So "17. " begins a list of its own
 * below "3. March", and whoever numbers each line gets each number once. Likewise a ">" in a further line of a quote.
 */
export const TypedMarkers = Extension.create({
  name: 'typedMarkers',
  addInputRules() {
    return [
      // Not "```npm install```", which would lose its first word, nor "~~~ party ~~~".
      textblockTypeInputRule({ find: /^```\s$/, type: this.editor.schema.nodes['codeBlock'] }),
      // Not "007. Bond", nor "2026. május 5.".
      wrappingInputRule({
        find: /^(0|[1-9]\d{0,2})\.\s$/,
        type: this.editor.schema.nodes['orderedList'],
        getAttributes: ([, number]) => ({ start: Number(number) }),
        joinPredicate: ([, number], { childCount, attrs }) => attrs['start'] + childCount === Number(number),
      }),
      // Not "+ 1 guest".
      wrappingInputRule({ find: /^\s*[*-]\s$/, type: this.editor.schema.nodes['bulletList'] }),
      new InputRule({
        find: /^ ?(?:(\d{1,3})\.|[*-])\s$/,
        handler: ({ state: { tr, selection, schema }, range, match: [, number] }) => {
          const { $from } = selection;
          const [list, item] = [$from.node(-2), $from.node(-1)];
          const isFirstLine = item?.type.name === 'listItem' && $from.index(-1) === 0;
          if (!isFirstLine) return null;
          if ((list.type.name === 'orderedList') !== !!number) {
            // A list within an item has begun with the markers of the one around it.
            if (list.childCount > 1 || $from.node(-3).type !== item.type) return null;
            tr.delete(range.from, range.to);
            const [type, attrs] = number ? ['orderedList', { start: Number(number) }] : ['bulletList', null];
            tr.setNodeMarkup($from.before(-2), schema.nodes[type], attrs);
            return undefined;
          }
          // The first number is the person's own, and after it stands a text, as in "24. 12. 2026".
          if (number && $from.index(-2) === 0) return null;
          const start = $from.before(-1);
          tr.delete(range.from, range.to);
          if (number) tr.split(start, 1, [{ type: list.type, attrs: { start: Number(number) } }]);
          return undefined;
        },
      }),
      new InputRule({
        find: /(?<=\n)>\s$/,
        handler: ({ state: { tr, selection }, range }) => {
          if (selection.$from.node(-1).type.name !== 'blockquote') return null;
          tr.delete(range.from, range.to);
          return undefined;
        },
      }),
    ];
  },
});
