import { type Command, Extension } from '@tiptap/core';
import { TextSelection } from '@tiptap/pm/state';
import { liftTarget } from '@tiptap/pm/transform';
import { linesIn, wordsIn } from './editor-clipboard';
import { selectedText } from './typed-link';

/** For the buttons and the keys. */
export const BlockToggles = Extension.create({
  name: 'blockToggles',
  addCommands: () => ({
    toggleBlockquote: () => toggleQuote,
    toggleCodeBlock:
      () =>
      ({ commands }) =>
        commands.command(joinLines) && commands.toggleNode('codeBlock', 'paragraph'),
  }),
});

/** Of whatever is selected, a list as a whole. What is in a quote comes out of it. */
const toggleQuote: Command = ({ state, tr }) => {
  const { $from, $to } = selectedText(state);
  const quoted = $from.blockRange($to, ({ type }) => type.name === 'blockquote');
  const all = $from.blockRange($to, ({ type }) => type === state.schema.topNodeType)!;
  if (quoted) tr.lift(quoted, liftTarget(quoted)!);
  else tr.wrap(all, [{ type: state.schema.nodes['blockquote'] }]);
  return true;
};

/** The selected lines as one text, which can become one block of code. */
const joinLines: Command = ({ state, tr }) => {
  const { $from, $to, $head } = selectedText(state);
  const [start, end] = [$from.start(), $to.end()];
  const isOne = $from.sameParent($to);
  const text = isOne ? wordsIn($from.parent, 0, end - start) : linesIn(state.doc, start, end);
  if (!text || $from.parent.type.spec.code) return true;
  const caret = isOne ? wordsIn($from.parent, 0, $head.parentOffset).length : text.length;
  tr.replaceWith(start, end, state.schema.text(text));
  tr.setSelection(TextSelection.create(tr.doc, start + caret));
  return true;
};
