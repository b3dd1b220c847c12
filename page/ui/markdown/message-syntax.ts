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
import { WEB_ADDRESS, webAddressOf } from './links';
import { patternsOf, RULES } from './rules';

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

const PATTERNS = patternsOf(RULES);
export const {
  mention: MENTION,
  formula: FORMULA,
  namedLink: NAMED_LINK,
  quotedLines: QUOTED_LINES,
  phoneNumber: PHONE_NUMBER,
} = PATTERNS;

/** A link without a name. */
export const ADDRESS = /(?:(?<![a-z])(?:https?|ftp):\/\/|(?<![^\s*_~(\\`])www\.)[a-z\d-](?:(?!\\`)[^\s<`])*/iu;

/**
 * Invisible. Where the editor formats a part of a word, it stands around the signs, which would be text without it. A draft has it
 * in an item or a quote's line that is still to be written.
 */
export const WORD_JOINER = '\u2060';
const UNWRITTEN_LINE = new RegExp(String.raw`^(?:[\s>*.\d]*${WORD_JOINER}|[\s>]*)$`);
const LINE = /[^\n]*(?:\n|$)/g;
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

const READERS = readersBy(PATTERNS);
export type Reader = keyof typeof READERS;

/** For bubbles, for the editor, and for what people type or paste. */
export function readersBy(patterns: typeof PATTERNS) {
  const { idleSigns, beginningOfFormat, plainLine, comment } = patterns;
  const namedLinkHere = atStart(patterns.namedLink);
  const syntax: MarkedExtension = {
    gfm: true,
    breaks: true,
    extensions: [
      inline('mention', patterns.mention),
      inline('formula', patterns.formula),
      ...patterns.words.map((pattern) => inline('text', pattern)),
    ],
    hooks: { emStrongMask: (source: string) => source.replace(idleSigns, (signs) => 'a'.repeat(signs.length)) },
    tokenizer: {
      emStrong(source, masked) {
        beginningOfFormat.lastIndex = masked.length - source.length;
        return beginningOfFormat.test(masked) ? false : undefined;
      },
      html: never,
      tag: never,
      autolink: never,
      def: never,
      hr: never,
      lheading: never,
      // An indented line is a line.
      code: never,
      // Standard Markdown would take the first word for a language, and all that follows for code.
      fences(source) {
        const [raw, code] = patterns.codeBesideFence.exec(source) ?? [];
        if (raw && code) return { type: 'code', raw, text: code.replace(/^ *\n?/, '') };
        return patterns.codeFence.test(source) ? false : undefined;
      },
      // Not "[2](p.5)", which leads nowhere.
      link(source) {
        const link = namedLinkHere.test(source) && Tokenizer.prototype.link.call(this, source);
        return link && (webAddressOf(link.href) || /^tel:/i.test(link.href)) ? link : undefined;
      },
      codespan: onlyAt(patterns.inlineCode),
      del: onlyAt(patterns.strike),
      // Standard Markdown would drop the cells that stand under no heading.
      table(source): Tokens.Table | undefined {
        const table = Tokenizer.prototype.table.call(this, source);
        const cells = table && [table.header, ...table.rows].flat().map(({ text }) => text);
        return cells && wordsIn(cells.join('')) === wordsIn(table.raw) ? table : undefined;
      },
      // Standard Markdown would take the unmarked line after a list into its last item, and the one after a quote into that.
      list(source): Tokens.List | undefined {
        const { lastToken, top } = this.lexer.state;
        // Before a star within an item, a blank can be what is left of its indentation.
        if (plainLine.test(top ? source : source.replace(/^ (?=\*)/, '')) || beginsItem(this.lexer)) return undefined;
        if (lastToken && lastToken.type !== 'list' && /^ +\*/.test(source) && comment.test(lastToken.raw)) return undefined;
        if (patterns.editorsItem.test(source)) this.lexer.state.lastToken = undefined;
        return Tokenizer.prototype.list.call(this, linesOfList(source, patterns));
      },
      heading(source) {
        return plainLine.test(source) || beginsItem(this.lexer) ? undefined : false;
      },
      // Standard Markdown would leave out the "_" in which an address ends, and take in the quotation mark behind it.
      url(source): Tokens.Link | undefined {
        const piece = source.split(patterns.endOfAddress, 1)[0];
        const address = ADDRESS_HERE.exec(piece)?.[0];
        if (!address) return Tokenizer.prototype.url.call(this, piece);
        return { type: 'link', raw: address, text: address, href: address, tokens: [textToken(address)] };
      },
      // Standard Markdown would drop the blanks in which a line begins, and the backslash in which one ends.
      paragraph(source): Tokens.Paragraph | undefined {
        const token = Tokenizer.prototype.paragraph.call(this, source);
        if (!token) return undefined;
        token.raw = token.raw.split(patterns.aboveEditorsItem, 1)[0].split(aboveNextItem(this.lexer), 1)[0];
        this.lexer.inlineQueue.at(-1)!.src = token.text = token.raw.replace(/\n$/, '');
        return token;
      },
      br(source): Tokens.Br | undefined {
        const raw = /^ *\n/.exec(source)?.[0];
        return raw ? { type: 'br', raw } : undefined;
      },
      blockquote(source): Tokens.Blockquote | undefined {
        const raw = patterns.quotedLines.exec(source)?.[0].replace(/\n$/, '');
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
  const noTables = { table: never };
  return {
    bubble: new Marked(syntax),
    editor: new Marked(syntax, { tokenizer: noTables }),
    /** Often code. Only programs write a backslash to take a sign's meaning away. */
    typed: new Marked(syntax, {
      tokenizer: {
        ...noTables,
        escape: never,
        // By hand, too, one can only write formats that end in their line. In the next one of a program may be another pointer.
        emStrong(source, masked, before) {
          const rest = source.length - source.split('\n', 1)[0].length;
          return rest > 0 && this.emStrong(source.slice(0, -rest), masked.slice(0, -rest), before);
        },
        heading(source) {
          const above = this.lexer.state.lastToken?.raw ?? '';
          return patterns.gapAbove.test(above) && patterns.gapBelow.test(source) ? false : undefined;
        },
      },
    }),
  };
}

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
function linesOfList(source: string, { item, restOfList }: typeof PATTERNS): string {
  let [end, emptyLines, textStart, next] = [0, 0, 4, NaN];
  for (const [line] of source.matchAll(LINE)) {
    if (end > 0 && !restOfList.test(line)) break;
    const [marker, indentation, number] = item.exec(line) ?? [];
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

/** A text between two items of a numbered list ends where that counts on. */
function aboveNextItem({ state: { lastToken } }: Lexer): RegExp {
  const list = lastToken?.type === 'list' && lastToken.ordered ? (lastToken as Tokens.List) : null;
  return list ? new RegExp(`\\n(?=${Number(list.start) + list.items.length}\\. \\S)`) : /$^/;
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
