import { readAlike } from './editor-html';
import {
  ADDRESS,
  finished,
  FORMULA,
  LONGEST_MARKDOWN,
  LONGEST_PARAGRAPH,
  MENTION,
  NAMED_LINK,
  QUOTED_LINES,
  WORD_JOINER,
} from './message-syntax';

/**
 * A line can be spelled plainly, or carefully: with a backslash before each sign that was typed, and a joiner between
 * formats and the words that they touch. The careful spelling always reads as the editor showed it; the plain one is
 * taken where it reads the same, for the whole text or for single lines.
 */
type Spelling = 'plain' | 'careful';
type WriteLine = (line: Element) => string;

const FORMATS: Record<string, string | undefined> = { STRONG: '**', B: '**', EM: '_', I: '_', S: '~~', DEL: '~~' };
/** Has a syntax of its own, in which a backslash would be a character. */
const VERBATIM = new RegExp([NAMED_LINK, MENTION, FORMULA, ADDRESS].map(({ source }) => source).join('|'), 'giu');

/**
 * The editor's HTML as the Markdown that messages carry. Code leaves exactly as it was typed. What is still being written may end
 * in a blank or in empty lines.
 */
export function toMarkdown(html: string): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  if (!body.textContent.trim()) return '';
  markEmptyLines(body);
  markFormulaLines(body);
  dropUnreadFormats(body);
  const write = (writeLine: WriteLine) => blocks(body, writeLine).join('\n').replace(/^\n+/, '');
  const plainly = (line: Element) => spell(line, 'plain');
  const carefully = (line: Element) => spell(line, 'careful');
  const plain = write(plainly);
  if (plain.length > LONGEST_MARKDOWN) return plain;
  const careful = write(carefully);
  if (readAlike(plain, careful)) return plain;
  const mixed = write((line) => (readAlike(plainly(line), carefully(line)) ? plainly(line) : carefully(line)));
  const markdown = readAlike(mixed, careful) ? mixed : careful;
  // Each backslash of a text that is too long for format would be seen.
  return markdown.length > LONGEST_MARKDOWN ? plain : markdown;
}

/** The first line of an item, and the one where the person is about to go on in a list or a quote. Empty, they would be no part of it. */
function markEmptyLines(body: HTMLElement): void {
  const lines = [...body.querySelectorAll('li > p:first-child')].filter(
    ({ textContent, nextElementSibling: next }) => !textContent.trim() && !next?.matches('p, pre'),
  );
  let last = body.lastElementChild;
  while (last?.matches('ul, ol, li, blockquote')) last = last.lastElementChild;
  if (last?.matches('li p, blockquote p') && (!last.lastChild || last.lastChild.nodeName === 'BR')) lines.push(last);
  for (const line of new Set(lines)) line.append(document.createElement('wbr'));
}

/** The lines of a formula between two that hold only "$$". */
function markFormulaLines(body: HTMLElement): void {
  const lines = [...body.children];
  const fences = lines.flatMap((line, index) => (line.matches('p') && line.textContent.trim() === '$$' ? index : []));
  for (let pair = 0; pair + 1 < fences.length; pair += 2) {
    const formula = lines.slice(fences[pair], fences[pair + 1] + 1);
    const source = formula.map((line) => line.textContent).join('\n');
    if (FORMULA.exec(source)?.[0] === source.trim()) for (const line of formula) line.classList.add('formula');
  }
}

/** In a very long line its readers look for none, and would see the signs. */
function dropUnreadFormats(body: HTMLElement): void {
  const formats = Object.keys(FORMATS).join();
  for (const line of body.querySelectorAll('p, h1, h2, h3, h4, h5, h6')) {
    if (spell(line, 'careful').length <= LONGEST_PARAGRAPH) continue;
    for (const format of line.querySelectorAll(`${formats}, code`)) format.replaceWith(...format.childNodes);
  }
}

function blocks(parent: Element, writeLine: WriteLine): string[] {
  return [...parent.children].flatMap((block) => {
    switch (block.nodeName) {
      case 'UL':
      case 'OL':
        return list(block, writeLine);
      case 'BLOCKQUOTE': {
        const lines = withoutEmptyEnds(blocks(block, writeLine));
        const isOneLine = !finished(lines.join('\n')).includes('\n');
        return lines.map((line) => (isQuoted(`>${line}`, isOneLine) ? `>${line}` : `> ${line}`));
      }
      case 'PRE':
        return codeBlock(block.textContent);
      case 'P':
        return writeLine(block).split('\n');
      default:
        return `${'#'.repeat(Number(block.nodeName[1]))} ${writeLine(block)}`;
    }
  });
}

/** Not ">= 5" or a lone ">5", which is none, nor "> x", whose reader drops the blank. */
function isQuoted(line: string, isOneLine: boolean): boolean {
  return !line.startsWith('> ') && QUOTED_LINES.test(isOneLine ? line : `${line}\n>`);
}

/** An empty line ends it, where anything follows. A number other than 1 begins a list without that. */
function list(element: Element, writeLine: WriteLine): string[] {
  const first = Number(element.getAttribute('start') ?? 1);
  const lines = [...element.children].flatMap((item, index) => {
    const marker = element.nodeName === 'OL' ? `${first + index}.  ` : '*   ';
    const [start = '', ...rest] = withoutEmptyEnds(blocks(item, writeLine));
    return [marker + start.trimStart(), ...rest.map((line) => line && ' '.repeat(marker.length) + line)];
  });
  const next = element.nextElementSibling;
  const isEnded = !next || (element.nodeName === 'OL' && next.matches('ol[start]'));
  return isEnded ? lines : [...lines, ''];
}

function withoutEmptyEnds(lines: string[]): string[] {
  return lines.slice(
    lines.findIndex((line) => line),
    lines.findLastIndex((line) => line) + 1,
  );
}

function codeBlock(code: string): string[] {
  const fence = fenceAround(code, 3);
  return [fence, ...code.split('\n'), fence];
}

/** Backticks, more than the code has in a row. */
function fenceAround(code: string, shortest: number): string {
  return '`'.repeat(Math.max(shortest, ...(code.match(/`+/g) ?? []).map((run) => run.length + 1)));
}

function spell(line: Element, spelling: Spelling): string {
  if (line.matches('.formula')) return line.textContent;
  const text = pieces(line, spelling);
  return spelling === 'plain' ? text : text.replace(/^([^\S\n]*)(?:(?=[-+>#])|(\d+)(?=[.)]))/gm, '$1$2\\');
}

function pieces(parent: Node, spelling: Spelling): string {
  return [...parent.childNodes].map((node) => piece(node, spelling)).join('');
}

function piece(node: Node, spelling: Spelling): string {
  if (!(node instanceof Element)) return typed(node.textContent ?? '', spelling);
  if (node.nodeName === 'BR') return '\n';
  if (node.nodeName === 'WBR') return WORD_JOINER;
  if (node.matches('.mention[data-id]')) return `@[${node.getAttribute('data-id')}]`;
  if (node.nodeName === 'CODE')
    return [...node.childNodes]
      .map((code) => (code.nodeName === 'BR' ? '\n' : inlineCode(code.textContent ?? '', spelling)))
      .join('');
  const [sign, content] = [FORMATS[node.nodeName], pieces(node, spelling)];
  // Line by line, and around the blanks, or it would not be read as format.
  return sign ? content.replace(/\S(?:.*\S)?/g, (text) => format(text, sign, spelling)) : content;
}

function format(text: string, sign: string, spelling: Spelling): string {
  if (spelling === 'plain') return sign + text + sign;
  const joined = `${WORD_JOINER}${sign.replace('_', '*')}${WORD_JOINER}`;
  return joined + text + joined;
}

function inlineCode(code: string, spelling: Spelling): string {
  const fence = fenceAround(code, 1);
  const gap = /^`|`$|^ .*[^ ].* $/.test(code) ? ' ' : '';
  const joiner = spelling === 'careful' ? WORD_JOINER : '';
  return joiner + fence + gap + code + gap + fence + joiner;
}

function typed(text: string, spelling: Spelling): string {
  const clean = text.replaceAll(WORD_JOINER, '').replaceAll('\u00a0', ' ');
  if (spelling === 'plain') return clean;
  let [escaped, position] = ['', 0];
  for (const { 0: verbatim, index } of clean.matchAll(VERBATIM)) {
    escaped += escapeSigns(clean.slice(position, index)) + verbatim;
    position = index + verbatim.length;
  }
  return escaped + escapeSigns(clean.slice(position));
}

function escapeSigns(text: string): string {
  return text.replace(/[\\`*_~$]/g, '\\$&');
}
