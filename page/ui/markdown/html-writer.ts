import type { Token, Tokens } from 'marked';
import { type MessageToken, type NameOf, WORD_JOINER } from './message-syntax';

const ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };
const INLINE_TAGS = { strong: 'strong', em: 'em', del: 's' };

export function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => ESCAPES[character]);
}

/**
 * Writes a message's tokens as HTML, with a block for each line, the empty ones too. Every character of the
 * text is escaped here, once. A subclass says what differs between reading a message and editing it.
 */
export abstract class HtmlWriter {
  constructor(private readonly nameOf: NameOf) {}

  protected abstract readonly emptyLine: string;
  protected abstract line(html: string): string;
  protected abstract mention(id: string, name: string): string;
  protected abstract link(link: Tokens.Link | Tokens.Image): string;
  protected abstract formula(source: string): string;

  protected text(text: string): string {
    return escapeHtml(text);
  }

  protected inlineCode(code: string): string {
    return escapeHtml(code);
  }

  /** The empty lines at the end are left out, unless something is to be written there. */
  blocks(tokens: (Token | MessageToken)[], goesOn = false): string {
    let html = '';
    let previous: MessageToken | undefined;
    let gap = '';
    for (const token of tokens as MessageToken[]) {
      if (token.type === 'space') {
        gap += token.raw;
        continue;
      }
      if (previous) html += this.emptyLine.repeat(emptyLinesAfter(previous, gap));
      html += this.block(token);
      [previous, gap] = [token, token.raw.slice(token.raw.trimEnd().length)];
    }
    return previous && goesOn ? html + this.emptyLine.repeat(emptyLinesAfter(previous, `${gap}\n`)) : html;
  }

  protected inline(tokens: Token[]): string {
    return (tokens as MessageToken[]).map((token) => this.piece(token)).join('');
  }

  private block(token: MessageToken): string {
    switch (token.type) {
      case 'paragraph':
      case 'text':
        return this.lines(token.tokens ?? [token]);
      case 'heading':
        return `<h${token.depth}>${this.inline(token.tokens)}</h${token.depth}>`;
      case 'code':
        // To code that ends in an empty line the lexer adds another one.
        return `<pre><code>${escapeHtml(token.text.replace(/\n\n$/, '\n'))}</code></pre>`;
      case 'blockquote':
        return `<blockquote>${this.blocks(token.tokens) || this.emptyLine}</blockquote>`;
      case 'list':
        return this.list(token);
      case 'table':
        return this.table(token);
      default:
        return this.line(escapeHtml(token.raw));
    }
  }

  private lines(tokens: Token[]): string {
    const lines: Token[][] = [[]];
    for (const token of tokens) {
      if (token.type === 'br') lines.push([]);
      else lines[lines.length - 1].push(token);
    }
    return lines
      .map((line) => this.inline(line))
      .map((html) => (html ? this.line(html) : this.emptyLine))
      .join('');
  }

  private list({ ordered, start, items }: Tokens.List): string {
    const html = items.map((item) => `<li>${this.blocks(withBoxAsText(item.tokens)) || this.emptyLine}</li>`).join('');
    if (!ordered) return `<ul>${html}</ul>`;
    return start === 1 ? `<ol>${html}</ol>` : `<ol start="${Number(start)}">${html}</ol>`;
  }

  private table({ header, rows }: Tokens.Table): string {
    const row = (cells: Tokens.TableCell[], tag: string) =>
      `<tr>${cells.map(({ tokens }) => `<${tag}>${this.inline(tokens)}</${tag}>`).join('')}</tr>`;
    return `<table><thead>${row(header, 'th')}</thead><tbody>${rows.map((cells) => row(cells, 'td')).join('')}</tbody></table>`;
  }

  private piece(token: MessageToken): string {
    switch (token.type) {
      case 'strong':
      case 'em':
      case 'del':
        return `<${INLINE_TAGS[token.type]}>${this.inline(token.tokens)}</${INLINE_TAGS[token.type]}>`;
      case 'codespan':
        return `<code>${this.inlineCode(token.text)}</code>`;
      case 'br':
        return '<br>';
      case 'escape':
        return escapeHtml(token.text);
      case 'link':
      case 'image':
        return this.link(token);
      case 'formula':
        return this.formula(token.raw);
      case 'mention': {
        const name = this.nameOf(token.id)?.trim();
        return name ? this.mention(escapeHtml(token.id), escapeHtml(name)) : escapeHtml(token.raw);
      }
      default:
        return this.text(token.raw.replaceAll(WORD_JOINER, ''));
    }
  }
}

/** The "[x]" of a task item belongs to the item's first line. */
function withBoxAsText(tokens: Token[]): Token[] {
  const [box, line, ...rest] = tokens as MessageToken[];
  if (box?.type !== 'checkbox' || line?.type !== 'text') return tokens;
  return [{ ...line, tokens: [box, ...(line.tokens ?? [])] }, ...rest];
}

/** The first empty line after a list is only how the list ends. */
function emptyLinesAfter(block: MessageToken, gap: string): number {
  const count = gap.split('\n').length - (block.type === 'list' ? 3 : 2);
  return Math.max(0, count);
}
