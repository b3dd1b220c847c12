/**
 * The Markdown of messages, read in one way by bubbles, previews and the editor. It is GitHub's, bent towards what
 * people type in a chat: a line is a line, tags are text, and nothing that was written is swallowed.
 */
import { Marked, type MarkedExtension, type MarkedToken, type TokenizerExtension, type Tokens } from 'marked';

export interface MentionToken {
  type: 'mention';
  raw: string;
  id: string;
}

export interface FormulaToken {
  type: 'formula';
  raw: string;
}

export type MessageToken = MarkedToken | MentionToken | FormulaToken;

/** Gives the name for the id in a mention, or nothing when the person is unknown. */
export type NameOf = (id: string) => string | undefined;

export const MENTION = /@\[([^[\]\s]{1,128})\]/;
/** TeX between dollar signs. Single ones hug their formula and stand outside words, so that prices stay prices. */
export const FORMULA = /\$\$[^$]+\$\$|(?<![\w$\\])\$(?![\s$])[^$\n`]*[^\s$\\`]\$(?![\w$])/;

const QUOTED_LINES = /^(?: {0,3}>.*(?:\n|$))+/;
const LONE_MARKER = /^ {0,3}(?:[*+-]|\d+[.)]|#+) *(?:\n|$)/;
/** Some patterns take time by the square of the length, which a stranger's message must not be able to spend. */
const LONGEST_MARKDOWN = 20_000;

const never = () => undefined;
/** To marked, `false` means "as usual" and `undefined` "not here". */
const unlessLone = (source: string) => (LONE_MARKER.test(source) ? undefined : false);

const SYNTAX: MarkedExtension = {
  gfm: true,
  breaks: true,
  extensions: [inline('mention', MENTION), inline('formula', FORMULA)],
  tokenizer: {
    html: never,
    tag: never,
    def: never,
    hr: never,
    lheading: never,
    list: unlessLone,
    heading: unlessLone,
    // Standard Markdown would take the unmarked line after a quote into it.
    blockquote(source): Tokens.Blockquote | undefined {
      const raw = QUOTED_LINES.exec(source)?.[0].replace(/\n$/, '');
      if (!raw) return undefined;
      const text = raw.replace(/^ {0,3}> ?/gm, '');
      const { state } = this.lexer;
      const wasTop = state.top;
      state.top = true;
      const tokens = this.lexer.blockTokens(text, []);
      state.top = wasTop;
      return { type: 'blockquote', raw, text, tokens };
    },
  },
};

const withTables = new Marked(SYNTAX);
const withoutTables = new Marked(SYNTAX, { tokenizer: { table: never } });

/** Never fails: what is too long or too deeply nested comes back as plain lines. */
export function lexMessage(text: string, { tables = true } = {}): MessageToken[] {
  if (text.length > LONGEST_MARKDOWN) return plainLines(text);
  try {
    return (tables ? withTables : withoutTables).lexer(text) as MessageToken[];
  } catch {
    return plainLines(text);
  }
}

export function plainLines(text: string): MessageToken[] {
  return text.split(/\r?\n/).map((raw) => ({ type: 'paragraph', raw, text: raw, tokens: [{ type: 'text', raw, text: raw }] }));
}

function inline(type: 'mention' | 'formula', pattern: RegExp): TokenizerExtension {
  const atStart = new RegExp(`^(?:${pattern.source})`);
  return {
    name: type,
    level: 'inline',
    start: (source) => pattern.exec(source)?.index,
    tokenizer(source) {
      const match = atStart.exec(source);
      return match ? { type, raw: match[0], id: match[1] } : undefined;
    },
  };
}
