import type { Tokens } from 'marked';
import { escapeHtml, HtmlWriter } from './html-writer';
import { getFirstLinkFromMsg, WEB_ADDRESS, webAddressOf, withoutTurns } from './links';
import { lexMessage, LONGEST_MARKDOWN, type NameOf, PHONE_NUMBER, plainLines } from './message-syntax';

const AROUND_ADDRESSES = new RegExp(`(${WEB_ADDRESS.source})`, 'i');
/** Each line and link is an element, and some hundred thousand of them would stop the page for minutes. */
const MOST_LINES = 2000;
/** Even without elements, a line takes its time. */
const MOST_LINE_BREAKS = 20_000;
const REST_OF_WORD = /\S{0,2000}/u;
/** Whole lines, or else whole words. Where fonts alternate, as with emoji, the time to lay a text out grows with the square of its length. */
const PIECE_OF_RUNNING_TEXT = new RegExp(`[^]{0,4000}\\n|[^]{1,2000}${REST_OF_WORD.source}`, 'gu');

/** A message's Markdown as HTML to read. Show it through `safeHtml`, then let `typesetFormulas` have the element. */
export function toMessageHtml(markdown: string, nameOf: NameOf): string {
  const writer = new MessageWriter(nameOf);
  const end = endOfLines(markdown);
  const read = markdown.length > LONGEST_MARKDOWN ? plainLines : lexMessage;
  return writer.blocks(read(markdown.slice(0, end))) + writer.runningText(markdown.slice(end));
}

/** The same at any length, for whoever doesn't show it. */
export function toWholeMessageHtml(markdown: string, nameOf: NameOf): string {
  return new MessageWriter(nameOf).blocks(lexMessage(markdown));
}

/** Where a huge message goes on as bare text, many lines to an element. */
function endOfLines(text: string): number {
  const { length } = text.split('\n', MOST_LINES).join('\n');
  if (length <= LONGEST_MARKDOWN) return length;
  return LONGEST_MARKDOWN + REST_OF_WORD.exec(text.slice(LONGEST_MARKDOWN))![0].length;
}

/** Plain text as HTML in which its web addresses are links. */
export function linkifyMsg(text: string): string {
  return text
    .split(AROUND_ADDRESSES)
    .map((piece, index) => (index % 2 ? webLink(piece, escapeHtml(piece)) : escapeHtml(piece)))
    .join('');
}

class MessageWriter extends HtmlWriter {
  protected readonly emptyLine = this.line('<br>');
  /** Within a link's label nothing is a link of its own. */
  private isInLink = false;

  runningText(text: string): string {
    const { length } = text.split('\n', MOST_LINE_BREAKS).join('\n');
    const broken = text.slice(0, length) + text.slice(length).replace(/\s+/g, ' ');
    const pieces = broken.replace(/^\n/, '').trimEnd().match(PIECE_OF_RUNNING_TEXT) ?? [];
    return pieces.map((piece) => this.line(escapeHtml(piece))).join('');
  }

  /** Not a paragraph: copying would put an empty line after each. */
  protected line(html: string): string {
    return `<div class="vm-text__line">${html}</div>`;
  }

  protected override text(text: string): string {
    return this.isInLink ? escapeHtml(text) : escapeHtml(text).replace(PHONE_NUMBER, phoneNumber);
  }

  protected override inlineCode(code: string): string {
    return this.isInLink ? escapeHtml(code) : linkifyMsg(code);
  }

  protected mention(id: string, name: string): string {
    return `<span class="mention" data-mention="@${name}" data-mentioneduserid="${id}">@${name}</span>`;
  }

  /** A picture is never loaded: its address would tell a stranger that the message was opened. It becomes a link. */
  protected link({ raw, href, tokens }: Tokens.Link | Tokens.Image): string {
    this.isInLink = true;
    const label = this.inline(tokens) || escapeHtml(href);
    this.isInLink = false;
    if (/^tel:/i.test(href)) return phoneNumber(label.replace(/^tel:/i, ''));
    return namesAnotherSite(label, href) ? escapeHtml(raw) : webLink(raw.startsWith('www.') ? raw : href, label);
  }

  protected formula(source: string): string {
    return `<span class="formula">${escapeHtml(source)}</span>`;
  }
}

/** "[https://bank.example](https://a.test)", where people would look for a bank. */
function namesAnotherSite(label: string, target: string): boolean {
  const [named, led] = [getFirstLinkFromMsg(label.replace(/<[^>]*>|\p{Cf}/gu, '')), target]
    .map(webAddressOf)
    .map((address) => address && new URL(address).hostname.replace(/^www\./, ''));
  return !!named && !!led && led !== named && !led.endsWith(`.${named}`);
}

/** The label alone when the target is not on the web. A label that isn't the address itself has the address as its tip. */
function webLink(target: string, label: string): string {
  const address = webAddressOf(target);
  if (!address) return label;
  const tip = label === escapeHtml(target) ? '' : ` title="${escapeHtml(address)}"`;
  // From right to left, "elpmaxe.knab//:sptth" would read as a bank.
  return `<a class="web-link" href="${escapeHtml(address)}"${tip} target="_blank">${withoutTurns(label)}</a>`;
}

function phoneNumber(label: string): string {
  return `<span class="phone-number">${label}</span>`;
}
