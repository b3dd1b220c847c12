import { Extension, markInputRule } from '@tiptap/core';

const DELIMITERS = { bold: ['**'], italic: ['*', '_'], strike: ['~~'] };
/** Not the apostrophes of "it`s five o`clock". */
const CODE = /(?<![\p{L}\p{N}`])`([^`]+)`$/u;

/**
 * Turns "**bold**" and its kin into formats while they are typed. The kit's own rules would also eat the stars of
 * "2 * 3 * 4", and those in code whose closing backtick is still to come.
 */
export const TypedMarks = Extension.create({
  name: 'typedMarks',
  addInputRules() {
    const { marks } = this.editor.schema;
    const formats = Object.entries(DELIMITERS).flatMap(([mark, delimiters]) =>
      delimiters.map((delimiter) => markInputRule({ find: endingIn(delimiter), type: marks[mark] })),
    );
    return [...formats, markInputRule({ find: CODE, type: marks['code'] })];
  },
});

/** Around a word, not as in "*.*" or between two comments of a program. */
function endingIn(delimiter: string): RegExp {
  const [fence, sign] = [delimiter.replaceAll('*', '\\*'), delimiter[0]];
  const edge = `[^\\s${sign}/]`;
  const word = `(?=[^${sign}]*[\\p{L}\\p{N}\\p{Extended_Pictographic}])${edge}(?:[^${sign}]*${edge})?`;
  return new RegExp(`(?:^|\\s)(?<!\`.*)(${fence}(${word})${fence})$`, 'u');
}
