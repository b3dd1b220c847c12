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
import { WEB_ADDRESS } from './links';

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
/** Not in a word, nor where a line, a name or a group ends in scripts and regular expressions, as in "^(a|b)$" and "x.$y". */
const BEFORE_FORMULA = /(?<![\w$\\)\]}+*?|^.])/u;
const AFTER_FORMULA = /(?=$|[\s\p{Lo}\p{Pe}\p{Pi}\p{Pf}\p{Pd}\p{Cf}.,;:!?…。，、；：！？])/u;
/** Not "$?; exit $?", "$10, and you have 5$", "$line =~ ^a$" or anything with quotation marks. */
const SHORT_FORMULA = /\$(?![\s$.,;:!?@#*)\]]|\d[^$\n\\]* \p{L}{2})(?:[^$\n`"~]|(?<![\s=!])~)*[^\s$\\`"~]\$/u;
/** Not "$$, Sushi $$" nor "($$-$$)". */
const LONG_FORMULA = /\$\$(?![\s.,;])(?=[^$]*[\p{L}\p{N}])[^$"]*[^$"\s]\$\$/u;
/** With blanks or lines around it, it ends its line. On one line it also has a sign of TeX, which "Pizza $$ or Sushi $$" has not. */
const FORMULA_IN_LINES = /\$\$(?=[^\S\n]*\n|[^$"\\^_={}+<>]*[\\^_={}+<>])\s[^$"]*\s\$\$(?=[^\S\n]*(?:\n|$))/u;
/** TeX between dollar signs. Prices, variables and the like are none. */
export const FORMULA = new RegExp(
  `${BEFORE_FORMULA.source}(?:(?:${SHORT_FORMULA.source}|${LONG_FORMULA.source})${AFTER_FORMULA.source}|${FORMULA_IN_LINES.source})`,
  'u',
);

/** What a link is called: brackets in it come in pairs, as in "plan [2]". */
const LINK_NAME = /(?:[^[\]\n]|\[[^[\]\n]*\])*/;
/** Before the address of what looks like a link, but is an element of a list in a program: "f[i](event.target)". */
const INDEX = /[\p{LC}\p{N}\p{Pe}_]\[[^\s[\]]*\]\(/u;
const INDEXED = /[\p{LC}\p{N}\p{Pe}_]\[(?=[^\s[\]]*\]\((?!https?:|tel:))/u;
/** Only a link to the web, or a phone number: "f[i](x)" is none. */
export const NAMED_LINK = new RegExp(
  String.raw`!?\[${LINK_NAME.source}\]\((?:https?:\/\/|tel:|(?<!${INDEX.source})[\p{L}\d-]+\.)(?:[^\s()]|\([^\s()]*\))*(?: +"[^"\n]*")?\)`,
  'iu',
);

/** A link without a name. */
export const ADDRESS = /(?:(?<![a-z])(?:https?|ftp):\/\/|(?<![^\s*_~(\\`])www\.)[a-z\d-](?:(?!\\`)[^\s<`])*/iu;

/**
 * Invisible. Where the editor formats a part of a word, it stands around the signs, which would be text without it. A draft has it
 * in an item or a quote's line that is still to be written.
 */
export const WORD_JOINER = '\u2060';
const UNWRITTEN_LINE = new RegExp(String.raw`^(?:[\s>*.\d]*${WORD_JOINER}|[\s>]*)$`);
/**
 * A format hugs words and stands outside of them. So these signs are text: in a word, as in "5*3*2" and "snake_case"; around
 * nothing, as in "*, count(*)", "*.ts" and "^_^"; in faces and ornaments, as in ">_<" and "♥*♥*♥"; alone in brackets, as in "(;_:)";
 * and the underscores of names, as in "__init__", "$_" and "_a = 1, b_ = 2".
 */
const IDLE_SIGNS = new RegExp(
  [
    /(?<=([^\s\p{L}\p{N}\p{Cf}*_]))[*_](?=\1)/u,
    /(?<=[<>^\-=:;´°])_(?=[<>^\-=;´°(])/u,
    /(?<=\([^\s()*_]{0,9})[*_](?=[^\s()*_]{0,9}\))/u,
    /(?<=[\p{LC}\p{N}\p{Pe}\p{Sc}%/])[*_]+(?=[\p{LC}\p{N}])/u,
    /(?<=(?:^|[\s\p{Ps}/\\^])["']?)[*_]+(?=["']?(?:$|[\s\p{Pe}.,;:!?/\\^]))/u,
    /_{2,}|(?<=[@$])_(?=[;)[{])|_(?=[^_]* = [^_]*_)/u,
  ]
    .map(({ source }) => source)
    .join('|'),
  'gu',
);
/** Right after a word, a number or a closing bracket no format begins, nor in brackets there: "f(*x*)", "(4+5)*(3)*2". */
const BEGINNING = /(?<![\p{LC}\p{N}\p{Pe}\p{Sc}%/.*]\p{Ps}*)[*_]/uy;
/** "it`s five o`clock", and "now=`date`" in a script. */
const APOSTROPHE = /[\p{LC}\p{N}\p{Pe}=]`+/u;
const FACE = /¯\\_\(ツ\)_\/¯|\(\*[´^°ﾟ＾≧￣・][^\s()]{1,6}\)/u;
/**
 * The rest of a word like "C:\new\_old", "\\server\share" or "\(^o^)/", as a phone sends it. A desktop would have doubled each
 * backslash, and puts one only before signs of Markdown.
 */
const UNESCAPED = /(?!(?:\\[\\`*_~$[\]|#+\-=>]|(?<=\d)\\[.)]|[^\\\s@`])*(?:[\s@`]|$))\\[^\s@`]*/;

/** Not ">= 5", and ">_<" and ">:(" are faces. */
export const QUOTED_LINES = /^(?: {0,3}>(?!=|[.:;_]['-]?[<>()|/DPO](?:\s|$)).*(?:\n|$))+/;
const LONE_MARKER = /^ {0,3}(?:[*+-]|\d+[.)]|#+) *(?:\n|$)/;
/**
 * "24. 12. 2026", "007. Bond", "+ 1 guest", "1) yes 2) no", which a list would turn into "1. yes 2) no", lines of signs, as in
 * "* * * * * backup", and a program's comment or "* {".
 */
const NO_ITEM = /^(?: \*| {0,3}(?:\+|\* \{|[*-] [*-](?:\s|$)|0\d|\d+\)|\d+\. \d+\.(?!\d)))/;
/** With text right above or below it, "# install" is a comment in a program. */
const ABOVE_GAP = /^.*\n[ \t]*(?:\n|$)/;
const GAP_AT_END = /^\s*$|\n\s*\n$/;
/** The line above a star that stands in a program's comment, and is no bullet. */
const IN_COMMENT = /(?:\/\*|(?:^|\n)[ \t]*\*(?:[ \t]|\n|$))(?!.*\*\/).*\n?$/;
const LINE = /[^\n]*(?:\n|$)/g;
/** Marked, indented or empty: so a list goes on. */
const IN_LIST = /^(?:[ \t]|[*+-](?:[ \t\n]|$)|\d+[.)](?:[ \t\n]|$)|\n|$)/;
const ITEM = /^( {0,3})(?:[*+-]|(\d+)[.)])(?: {1,4}(?! )| |(?=\n|$))/;
/** Right below a text, only the two blanks that an editor writes tell a list from a line like "1984. Was a good year". */
const EDITORS_ITEM = /^\d+\. {2}\S/;
/** Tildes are an ornament, and so are backticks with nothing below them. */
const FENCE_WITH_CODE = /^ {0,3}`{3,}[^\s`]* *\n\s*\S/;
/** A longer text has no format, neither for its writer nor for its readers. */
export const LONGEST_MARKDOWN = 50_000;
/** Formats take time by the square of a paragraph's length, which a stranger's message must not be able to spend. */
export const LONGEST_PARAGRAPH = 6000;

/** All that a very long line is searched for. */
const BESIDE_FORMATS = new RegExp([MENTION, FORMULA, ADDRESS, /\\./].map(({ source }) => source).join('|'), 'giu');

const ADDRESS_HERE = atStart(WEB_ADDRESS);
const never = () => undefined;
/** To marked, `false` means "as usual" and `undefined` "not here". */
const onlyAt = (pattern: RegExp) => (source: string) => (pattern.test(source) ? false : undefined);

const SYNTAX: MarkedExtension = {
  gfm: true,
  breaks: true,
  extensions: [
    inline('mention', MENTION),
    inline('formula', FORMULA),
    ...[APOSTROPHE, FACE, UNESCAPED, INDEXED].map((pattern) => inline('text', pattern)),
  ],
  hooks: { emStrongMask: (source: string) => source.replace(IDLE_SIGNS, (signs) => 'a'.repeat(signs.length)) },
  tokenizer: {
    emStrong(source, masked) {
      BEGINNING.lastIndex = masked.length - source.length;
      return BEGINNING.test(masked) ? false : undefined;
    },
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
    // Standard Markdown would drop the cells that stand under no heading.
    table(source): Tokens.Table | undefined {
      const table = Tokenizer.prototype.table.call(this, source);
      const cells = table && [table.header, ...table.rows].flat().map(({ text }) => text);
      return cells && wordsIn(cells.join('')) === wordsIn(table.raw) ? table : undefined;
    },
    // Standard Markdown would take the unmarked line after a list into its last item, and the one after a quote into that.
    list(source): Tokens.List | undefined {
      if (LONE_MARKER.test(source) || NO_ITEM.test(source)) return undefined;
      if (beginsItem(this.lexer)) return undefined;
      const { lastToken } = this.lexer.state;
      if (lastToken?.type === 'paragraph' && /^ +\*/.test(source) && IN_COMMENT.test(lastToken.raw)) return undefined;
      if (EDITORS_ITEM.test(source)) this.lexer.state.lastToken = undefined;
      return Tokenizer.prototype.list.call(this, linesOfList(source));
    },
    heading(source) {
      return LONE_MARKER.test(source) || beginsItem(this.lexer) ? undefined : false;
    },
    // Standard Markdown would leave out the "_" in which an address ends, and take in the quotation mark behind it.
    url(source): Tokens.Link | undefined {
      const piece = source.split(/\u2060|\\?`/, 1)[0];
      const address = ADDRESS_HERE.exec(piece)?.[0];
      if (!address) return Tokenizer.prototype.url.call(this, piece);
      return { type: 'link', raw: address, text: address, href: address, tokens: [textToken(address)] };
    },
    // Standard Markdown would drop the blanks in which a line begins, and the backslash in which one ends.
    paragraph(source): Tokens.Paragraph | undefined {
      const token = Tokenizer.prototype.paragraph.call(this, source);
      if (!token) return undefined;
      token.raw = token.raw.split(/\n(?=\d+\. {2}\S)/, 1)[0];
      this.lexer.inlineQueue.at(-1)!.src = token.text = token.raw.replace(/\n$/, '');
      return token;
    },
    br(source): Tokens.Br | undefined {
      const raw = /^ *\n/.exec(source)?.[0];
      return raw ? { type: 'br', raw } : undefined;
    },
    blockquote(source): Tokens.Blockquote | undefined {
      const raw = QUOTED_LINES.exec(source)?.[0].replace(/\n$/, '');
      const { state } = this.lexer;
      if (!raw || beginsItem(this.lexer)) return undefined;
      const text = raw.replace(/^ {0,3}> ?/gm, '');
      const wasTop = state.top;
      state.top = true;
      const tokens = this.lexer.blockTokens(text, []);
      state.top = wasTop;
      return { type: 'blockquote', raw, text, tokens };
    },
  },
};

const READERS = {
  bubble: new Marked(SYNTAX),
  editor: new Marked(SYNTAX, { tokenizer: { table: never } }),
  /** For what people type or paste, which is often code. Only programs write a backslash to take a sign's meaning away. */
  typed: new Marked(SYNTAX, {
    tokenizer: {
      table: never,
      escape: never,
      heading(source) {
        return ABOVE_GAP.test(source) && GAP_AT_END.test(this.lexer.state.lastToken?.raw ?? '') ? false : undefined;
      },
    },
  }),
};
export type Reader = keyof typeof READERS;

/** Never fails: what is too long or too deeply nested comes back as plain lines. */
export function lexMessage(text: string, reader: Reader = 'bubble'): MessageToken[] {
  if (text.length > LONGEST_MARKDOWN) return plainLines(text);
  try {
    return new MessageLexer(READERS[reader].defaults).lex(text) as MessageToken[];
  } catch {
    return plainLines(text);
  }
}

/** The draft as it is sent: without the empty lines and items in which it ends. */
export function finished(draft: string): string {
  const lines = draft.split('\n');
  const end = lines.findLastIndex((line) => !UNWRITTEN_LINE.test(line)) + 1;
  return lines.slice(0, end).join('\n').trimEnd();
}

/** A piece of a line as it is being typed. */
export function lexTyped(text: string): MessageToken[] {
  return new MessageLexer(READERS.typed.defaults).inlineTokens(text) as MessageToken[];
}

/** Reads the lines of a very long paragraph each by itself. */
class MessageLexer extends Lexer {
  override inlineTokens(source: string, tokens: Token[] = []): Token[] {
    if (source.length <= LONGEST_PARAGRAPH) return super.inlineTokens(source, tokens);
    for (const [index, raw] of source.split('\n').entries()) {
      if (index > 0) tokens.push({ type: 'br', raw: '\n' });
      if (raw.length <= LONGEST_PARAGRAPH) super.inlineTokens(raw, tokens);
      else tokens.push(...this.withoutFormats(raw));
    }
    return tokens;
  }

  private withoutFormats(line: string): MessageToken[] {
    const tokens: MessageToken[] = [];
    let position = 0;
    for (const { 0: raw, 1: id, index } of line.matchAll(BESIDE_FORMATS)) {
      tokens.push(textToken(line.slice(position, index)));
      tokens.push(id ? { type: 'mention', raw, id } : (this.tokenizer.escape(raw) ?? textToken(raw)));
      position = index + raw.length;
    }
    return [...tokens, textToken(line.slice(position))];
  }
}

/**
 * A list numbers its items itself. So it ends where they don't count up: "3. March, 17. March" are dates. It also ends at two
 * empty lines, of which it would show none.
 */
function linesOfList(source: string): string {
  let [end, emptyLines, textStart, next] = [0, 0, 4, NaN];
  for (const [line] of source.matchAll(LINE)) {
    if (end > 0 && !IN_LIST.test(line)) break;
    const [marker, indentation, number] = ITEM.exec(line) ?? [];
    if (marker && indentation.length < textStart) {
      if (end > 0 && (emptyLines > 1 || (number && Number(number) !== next))) break;
      textStart = marker.length;
      next = Number(number) + 1;
    }
    emptyLines = line.trim() ? 0 : emptyLines + 1;
    end += line.length;
  }
  return source.slice(0, end);
}

/** That is always a text: "1. > 5 km", "- 3. May", "- # of guests". */
function beginsItem({ state }: Lexer): boolean {
  return !state.top && !state.lastToken;
}

function textToken(raw: string): Tokens.Text {
  return { type: 'text', raw, text: raw };
}

function wordsIn(cells: string): string {
  return cells.replace(/[\s|:\\-]+/g, '');
}

export function plainLines(text: string): MessageToken[] {
  return text.split(/\r?\n/).map((raw) => ({ type: 'paragraph', raw, text: raw, tokens: [textToken(raw)] }));
}

function inline(type: 'mention' | 'formula' | 'text', pattern: RegExp): TokenizerExtension {
  const patternHere = atStart(pattern);
  const patternInPlace = new RegExp(pattern, `${pattern.flags}y`);
  return {
    name: type,
    level: 'inline',
    start: (source) => pattern.exec(source)?.index,
    tokenizer(source, tokens) {
      const match = patternHere.exec(source);
      if (!match) return undefined;
      // The pattern may ask for what stands before.
      const before = tokens.at(-1)?.raw.slice(-1) ?? '';
      patternInPlace.lastIndex = before.length;
      return patternInPlace.test(before + source) ? { type, raw: match[0], text: match[0], id: match[1] } : undefined;
    },
  };
}

function atStart({ source, flags }: RegExp): RegExp {
  return new RegExp(`^(?:${source})`, flags);
}
