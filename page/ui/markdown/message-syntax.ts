/**
 * The Markdown of messages, read in one way by bubbles, previews and the editor. It is GitHub's, bent towards what
 * people type in a chat: a line is a line, tags are text, and nothing that was written is swallowed.
 */
import {
  Lexer,
  Marked,
  type MarkedExtension,
  type MarkedToken,
  type Token,
  Tokenizer,
  type TokenizerExtension,
  type Tokens,
} from 'marked';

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

/** Only a link to the web, or a phone number: "f[i](x)" is none. */
export const NAMED_LINK = /!?\[[^[\]\n]*\]\((?:https?:\/\/|tel:|[\p{L}\d-]+\.)(?:[^\s()]|\([^\s()]*\))*(?: +"[^"\n]*")?\)/iu;

/** After a word, a number or a closing bracket a sign begins no format: "5*3*2", "colleagues*students", "it`s", "src/**". */
const SIGN_IN_WORD = /[\p{LC}\p{N}\p{Pe}\p{Sc}%/](?:\*+|`+)|\*{1,3}\//u;
/** Invisible. Where the editor formats a part of a word, it stands around the signs, which would be text without it. */
export const WORD_JOINER = '\u2060';
const SHRUG = /¯\\_\(ツ\)_\/¯/;
/** "\\server\share" as a phone sends it. A desktop would have doubled each backslash. */
const NETWORK_PATH = /\\\\[\p{L}\p{N}.-]+\\(?=[\p{L}\p{N}])/u;
/** "*.*" and "(*_*)". */
const STARS_AROUND_NOTHING = /\*{1,3}[^\p{L}\p{N}\p{Extended_Pictographic}\s*\u2060]{1,3}\*{1,3}/u;
/** "__init__". Bold is written with stars. */
const UNDERSCORES = /_{2,}/;

/** Not ">= 5", and ">_<" and ">:(" are faces. */
const QUOTED_LINES = /^(?: {0,3}>(?!=|[.:;_]['-]?[<>()|/DPO](?:\s|$)).*(?:\n|$))+/;
const LONE_MARKER = /^ {0,3}(?:[*+-]|\d+[.)]|#+) *(?:\n|$)/;
/** "24. 12. 2026", "007. Bond", "+ 1 guest" and "1) yes 2) no", which a list would turn into "1. yes 2) no". */
const NO_ITEM = /^ {0,3}(?:\+|0\d|\d+\)|\d+\. \d+\.(?!\d))/;
/** Up to the first line that is neither marked nor indented nor empty. */
const LIST_LINES = /^.*(?:\n(?:[ \t].*|(?:[*+-]|\d+[.)])(?:[ \t].*)?(?=\n|$)|(?=\n|$)))*/;
/** Tildes are an ornament, and so are backticks with nothing below them. */
const FENCE_WITH_CODE = /^ {0,3}`{3,}[^\s`]* *\n\s*\S/;
/** A longer text has no format, neither for its writer nor for its readers. */
export const LONGEST_MARKDOWN = 50_000;
/** Formats take time by the square of a paragraph's length, which a stranger's message must not be able to spend. */
const LONGEST_PARAGRAPH = 6000;

const never = () => undefined;
/** To marked, `false` means "as usual" and `undefined` "not here". */
const onlyAt = (pattern: RegExp) => (source: string) => (pattern.test(source) ? false : undefined);

const SYNTAX: MarkedExtension = {
  gfm: true,
  breaks: true,
  extensions: [
    inline('mention', MENTION),
    inline('formula', FORMULA),
    ...[SIGN_IN_WORD, SHRUG, NETWORK_PATH, STARS_AROUND_NOTHING, UNDERSCORES].map((pattern) => inline('text', pattern)),
  ],
  tokenizer: {
    html: never,
    tag: never,
    autolink: never,
    def: never,
    hr: never,
    lheading: never,
    // An indented line is a line.
    code: never,
    fences: onlyAt(FENCE_WITH_CODE),
    link: onlyAt(atStart(NAMED_LINK)),
    del: onlyAt(/^~~/),
    // Standard Markdown would take the unmarked line after a list into its last item, and the one after a quote into that.
    list(source): Tokens.List | undefined {
      if (LONE_MARKER.test(source) || NO_ITEM.test(source)) return undefined;
      return Tokenizer.prototype.list.call(this, LIST_LINES.exec(source)![0]);
    },
    heading: (source) => (LONE_MARKER.test(source) ? undefined : false),
    url(source): Tokens.Link | undefined {
      return Tokenizer.prototype.url.call(this, source.split(WORD_JOINER, 1)[0]);
    },
    // Standard Markdown would drop the blanks in which a line begins, and the backslash in which one ends.
    paragraph(source): Tokens.Paragraph | undefined {
      const token = Tokenizer.prototype.paragraph.call(this, source);
      if (token) this.lexer.inlineQueue.at(-1)!.src = token.text = token.raw.replace(/\n$/, '');
      return token;
    },
    br(source): Tokens.Br | undefined {
      const raw = /^ *\n/.exec(source)?.[0];
      return raw ? { type: 'br', raw } : undefined;
    },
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
    return new MessageLexer((tables ? withTables : withoutTables).defaults).lex(text) as MessageToken[];
  } catch {
    return plainLines(text);
  }
}

/** Reads the lines of a very long paragraph each by itself. */
class MessageLexer extends Lexer {
  override inlineTokens(source: string, tokens: Token[] = []): Token[] {
    if (source.length <= LONGEST_PARAGRAPH) return super.inlineTokens(source, tokens);
    for (const [index, raw] of source.split('\n').entries()) {
      if (index > 0) tokens.push({ type: 'br', raw: '\n' });
      if (raw.length <= LONGEST_PARAGRAPH) super.inlineTokens(raw, tokens);
      else tokens.push({ type: 'text', raw, text: raw });
    }
    return tokens;
  }
}

export function plainLines(text: string): MessageToken[] {
  return text.split(/\r?\n/).map((raw) => ({ type: 'paragraph', raw, text: raw, tokens: [{ type: 'text', raw, text: raw }] }));
}

function inline(type: 'mention' | 'formula' | 'text', pattern: RegExp): TokenizerExtension {
  const patternHere = atStart(pattern);
  return {
    name: type,
    level: 'inline',
    start: (source) => pattern.exec(source)?.index,
    tokenizer(source) {
      const match = patternHere.exec(source);
      return match ? { type, raw: match[0], text: match[0], id: match[1] } : undefined;
    },
  };
}

function atStart({ source, flags }: RegExp): RegExp {
  return new RegExp(`^(?:${source})`, flags);
}
