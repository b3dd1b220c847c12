import TurndownService from 'turndown';
import { replaceSpacedEmoticons } from './emoticons';
import { WEB_ADDRESS } from './links';
import { FORMULA, MENTION } from './message-syntax';

// Two characters that Unicode keeps for a program's inner use. They carry empty lines past the converter, which drops them.
const EMPTY_LINE = '\uFDD0';
const LIST_END = '\uFDD1';

/** Has a syntax of its own, in which a backslash would be a character. */
const VERBATIM = new RegExp([MENTION, FORMULA, WEB_ADDRESS].map(({ source }) => source).join('|'), 'gi');

/** The editor's HTML as the Markdown that messages carry. Code leaves exactly as it was typed. */
export function toMarkdown(html: string): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  if (!body.textContent.trim()) return '';
  markFormulaLines(body);
  for (const paragraph of body.querySelectorAll('p')) {
    if (!paragraph.textContent.trim()) paragraph.textContent = EMPTY_LINE;
  }
  return converter
    .turndown(body)
    .replaceAll(`${LIST_END}\n${EMPTY_LINE}`, '')
    .replace(/[\uFDD0\uFDD1]/g, '')
    .replace(/^\n+/, '')
    .trimEnd();
}

/** The lines between two that hold only "$$". */
function markFormulaLines(body: HTMLElement): void {
  const lines = [...body.children];
  const fences = lines.flatMap((line, index) => (line.matches('p') && line.textContent.trim() === '$$' ? index : []));
  for (let pair = 0; pair + 1 < fences.length; pair += 2) {
    for (const line of lines.slice(fences[pair] + 1, fences[pair + 1])) line.classList.add('formula');
  }
}

const converter = new TurndownService({ headingStyle: 'atx', emDelimiter: '_', preformattedCode: true })
  .addRule('paragraph', {
    filter: 'p',
    replacement: (content, node) => `${node.classList.contains('formula') ? node.textContent : content}\n`,
  })
  .addRule('heading', {
    filter: ['h1', 'h2', 'h3', 'h4', 'h5', 'h6'],
    replacement: (content, node) => `${'#'.repeat(Number(node.nodeName[1]))} ${content}\n`,
  })
  .addRule('list', {
    filter: ['ul', 'ol'],
    replacement: (content, node) => (endsItem(node) ? `\n${content}` : `\n${content}\n${LIST_END}\n`),
  })
  .addRule('item', { filter: 'li', replacement: listItem })
  .addRule('quote', { filter: 'blockquote', replacement: quote })
  .addRule('codeBlock', { filter: 'pre', replacement: (_content, node) => codeBlock(node.textContent) })
  .addRule('italic', {
    filter: ['em', 'i'],
    // Within a word, underscores are no emphasis.
    replacement: (content, node) => wrap(content, touchesWord(node) ? '*' : '_'),
  })
  .addRule('strike', { filter: ['s', 'del'], replacement: (content) => wrap(content, '~~') })
  .addRule('link', { filter: 'a', replacement: (content) => content })
  .addRule('mention', {
    filter: (node) => node.matches('span.mention[data-id]'),
    replacement: (_content, node) => `@[${node.getAttribute('data-id')}]`,
  });

/** Called for each run of text outside code. Stars and underscores pass: whoever types them means Markdown. */
converter.escape = (text) => {
  const clean = replaceSpacedEmoticons(text.replaceAll('\u2060', '').replace(/[ \u00a0]+/g, ' '));
  let [escaped, position] = ['', 0];
  for (const { 0: verbatim, index } of clean.matchAll(VERBATIM)) {
    escaped += escapeMarks(clean.slice(position, index)) + verbatim;
    position = index + verbatim.length;
  }
  return (escaped + escapeMarks(clean.slice(position)))
    .replace(/^(-|\+ |=|#{1,6} |~~~|>)/, '\\$1')
    .replace(/^(\d+)([.)] )/, '$1\\$2');
};

function escapeMarks(text: string): string {
  return text.replace(/[\\`[\]]/g, '\\$&');
}

function wrap(content: string, delimiter: string): string {
  return content.trim() ? delimiter + content + delimiter : '';
}

function touchesWord({ previousSibling, nextSibling }: Node): boolean {
  return /[\p{L}\d]$/u.test(previousSibling?.textContent ?? '') || /^[\p{L}\d]/u.test(nextSibling?.textContent ?? '');
}

function endsItem(list: HTMLElement): boolean {
  return list.parentElement?.nodeName === 'LI' && !list.nextSibling;
}

function listItem(content: string, item: HTMLElement): string {
  const list = item.parentElement as HTMLElement;
  const number = Number(list.getAttribute('start') ?? 1) + [...list.children].indexOf(item);
  const marker = list.nodeName === 'OL' ? `${number}.  ` : '*   ';
  const lines = content.replace(/^\n+|\n+$/g, '').replaceAll('\n', `\n${' '.repeat(marker.length)}`);
  return marker + lines + (item.nextSibling ? '\n' : '');
}

/** A reader drops one blank after ">", so an indented line gets one to lose. */
function quote(content: string): string {
  const lines = content.replace(/^[\s\uFDD0]+|[\s\uFDD0\uFDD1]+$/g, '').split('\n');
  return `${lines.map((line) => (line.startsWith(' ') ? `> ${line}` : `>${line}`).trimEnd()).join('\n')}\n`;
}

function codeBlock(code: string): string {
  const longestRun = Math.max(2, ...(code.match(/`{3,}/g) ?? []).map((run) => run.length));
  const fence = '`'.repeat(longestRun + 1);
  return `${fence}\n${code}\n${fence}\n`;
}
