import { Extension, markInputRule } from '@tiptap/core';

const DELIMITERS = { bold: ['**'], italic: ['*', '_'], strike: ['~~'] };

/**
 * Turns "**bold**" and its kin into formats while they are typed. The kit's own rules would also eat the stars of
 * "2 * 3 * 4", and those in code whose closing backtick is still to come.
 */
export const TypedMarks = Extension.create({
  name: 'typedMarks',
  addInputRules() {
    return Object.entries(DELIMITERS).flatMap(([mark, delimiters]) =>
      delimiters.map((delimiter) => markInputRule({ find: endingIn(delimiter), type: this.editor.schema.marks[mark] })),
    );
  },
});

/** Around a word, not as in "*.*". */
function endingIn(delimiter: string): RegExp {
  const [fence, sign] = [delimiter.replaceAll('*', '\\*'), delimiter[0]];
  const word = `(?=[^${sign}]*[\\p{L}\\p{N}\\p{Extended_Pictographic}])[^\\s${sign}](?:[^${sign}]*[^\\s${sign}])?`;
  return new RegExp(`(?:^|\\s)(?<!\`.*)(${fence}(${word})${fence})$`, 'u');
}
