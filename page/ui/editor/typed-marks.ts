import { Extension, type InputRuleMatch, markInputRule } from '@tiptap/core';
import { lexTyped } from '../markdown/message-syntax';

const MARKS = { strong: 'bold', em: 'italic', del: 'strike', codespan: 'code' };

/** Turns "**bold**" and its kin into formats while they are typed, by the rules by which a message is read. */
export const TypedMarks = Extension.create({
  name: 'typedMarks',
  addInputRules() {
    const { marks } = this.editor.schema;
    return Object.entries(MARKS).map(([format, mark]) =>
      markInputRule({ find: (text) => formatAtEnd(text, format), type: marks[mark] }),
    );
  },
});

function formatAtEnd(text: string, format: string): InputRuleMatch | null {
  // After a backtick, whatever follows may become code.
  if (!/[*_~`]$/.test(text) || (format !== 'codespan' && text.includes('`'))) return null;
  const token = lexTyped(text).at(-1);
  if (token?.type !== format || !('text' in token)) return null;
  // Of "***both***" only one could be taken.
  if (format !== 'codespan' && /^[*_~]/.test(token.text)) return null;
  return { index: text.length - token.raw.length, text: token.raw, replaceWith: token.text };
}
