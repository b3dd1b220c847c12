/** Message text for places that show no markup: previews, titles, notifications. */
import { Lexer, type MarkedToken, type Token } from 'marked';

export { mentionedIds, withMentionNames } from '../records';

const MARKUP = /[*_~`#>[\\\n]|^\s*([-+]|\d+[.)])\s/;
const ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&apos;' };
/** No preview shows more, and a huge message must not hold up the list. */
const LONGEST_PREVIEW = 2000;

/** The text without its Markdown, on one line, not escaped. Mentions stay as they are written. */
export function getCleanUpMarkdownText(text: string | null | undefined): string {
  const start = (text ?? '').slice(0, LONGEST_PREVIEW);
  return (MARKUP.test(start) ? textOf(Lexer.lex(start), ' ') : start).replace(/\s+/g, ' ').trim();
}

/** Escapes text for HTML. */
export function convertHTML(text: string): string {
  return text.replace(/[&<>"']/g, (character) => ESCAPES[character]);
}

export function stripHtmlTags(html: string): string {
  return new DOMParser().parseFromString(`<body>${html}`, 'text/html').body.textContent;
}

/** Replaces character references and leaves everything else, tags included. */
export function convertHtmlEntitiesToChars(text: string): string {
  return text.replace(/&#?\w+;/g, stripHtmlTags);
}

function textOf(tokens: Token[], separator = ''): string {
  return (tokens as MarkedToken[]).map(textOfToken).join(separator);
}

function textOfToken(token: MarkedToken): string {
  if (token.type === 'list') return textOf(token.items, ' ');
  if (token.type === 'list_item' || token.type === 'blockquote') return textOf(token.tokens, ' ');
  if ('tokens' in token && token.tokens) return textOf(token.tokens);
  if (token.type === 'br') return ' ';
  return 'text' in token ? token.text : token.raw;
}
