/** Message text for places that show no markup: previews, titles, notifications. */
import { lexMessage, type MessageToken, WORD_JOINER } from '@ui/markdown/message-syntax';
import type { Token, Tokens } from 'marked';

export { escapeHtml as convertHTML } from '@ui/markdown/html-writer';
export { mentionedIds, withMentionNames } from '../records';

const MARKUP = /[*_~`#>[\\$\n]|^\s*([-+]|\d+[.)])\s/;
/** No preview shows more, and a huge message must not hold up the list. */
export const LONGEST_PREVIEW = 2000;

/** The text without its Markdown, on one line, not escaped. Mentions stay as they are written. */
export function getCleanUpMarkdownText(text: string | null | undefined): string {
  const start = (text ?? '').slice(0, LONGEST_PREVIEW);
  const plain = MARKUP.test(start) ? textOf(lexMessage(start, 'editor'), ' ') : start;
  return plain.replaceAll(WORD_JOINER, '').replace(/\s+/g, ' ').trim();
}

/** Whole characters, and a sign that there were more. */
export function cutText(text: string, longest: number): string {
  const characters = [...text];
  return characters.length > longest
    ? `${characters
        .slice(0, longest - 1)
        .join('')
        .trimEnd()}…`
    : text;
}

export function stripHtmlTags(html: string): string {
  return new DOMParser().parseFromString(`<body>${html}`, 'text/html').body.textContent;
}

/** Replaces character references and leaves everything else, tags included. */
export function convertHtmlEntitiesToChars(text: string): string {
  return text.replace(/&#?\w+;/g, stripHtmlTags);
}

function textOf(tokens: (Token | MessageToken)[], separator = ''): string {
  return (tokens as MessageToken[]).map(textOfToken).join(separator);
}

function textOfToken(token: MessageToken): string {
  if (token.type === 'list') return token.items.map((item, index) => markerOf(token, index) + textOfToken(item)).join(' ');
  if (token.type === 'list_item' || token.type === 'blockquote') return textOf(token.tokens, ' ');
  if ('tokens' in token && token.tokens) return textOf(token.tokens);
  if (token.type === 'br') return ' ';
  if (token.type === 'formula') return token.raw.replace(/^\$+|\$+$/g, '');
  return token.type !== 'text' && 'text' in token ? token.text : token.raw;
}

/** "3. May" would be another day without it, and "- 5 degrees" another weather. */
function markerOf({ ordered, start }: Tokens.List, index: number): string {
  return ordered ? `${Number(start) + index}. ` : '- ';
}
