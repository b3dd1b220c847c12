import { webAddressOf } from '../markdown/links';
import type { Mentionable } from './editor-host';
import { linkTo } from './typed-link';

/** Gives whoever has the id, if they can be mentioned. */
type FindPerson = (id: string) => Mentionable | undefined;

/** Copied from a word processor, where a paragraph is a line, and empty lines are paragraphs of their own. */
const HAS_OWN_EMPTY_LINES = /class="?Mso|\bp\.p1 \{margin: 0/i;

const BLOCKS =
  'address, article, blockquote, div, dl, h1, h2, h3, h4, h5, h6, header, footer, hr, ol, p, pre, section, table, ul';
/** Pages that show code often make each line a block by its style. */
const LINES = `${BLOCKS}, li, tr, [style*="display: block"], [style*="display: grid"], [style*="display: flex"]`;
/** What the editor sets apart by itself. */
const APART = `${BLOCKS}, aside, dd, fieldset, figcaption, figure, form, li, td, th`;
const KEEPS_BLANKS = '[style*="white-space: pre"]';
/** Other words for "pre-wrap", which is all that the editor knows of it. */
const KEEPS_LINES = /white-space(?:: ?break-spaces|-collapse: ?(?:preserve|break-spaces))/;
/** Also flags and keycaps, and the ":smile:" of some chats. */
const EMOJI = /^(?:\p{Extended_Pictographic}|\p{Regional_Indicator}|[\d#*]\ufe0f?\u20e3)|^:[\w+-]+:$/u;
const NUMBER = /^(\d+)\.$/;
/** One sign, in whatever font it becomes a bullet. An "a)" is a part of the text. */
const BULLET = /^[^\p{L}\p{N}]$|^o$/u;

const RAISED = 'sup, [style*="vertical-align: super"], [style*="vertical-align:super"]';
const LOWERED = 'sub, [style*="vertical-align: sub"], [style*="vertical-align:sub"]';
const PLAIN_SIGNS = ' 0123456789+-−=()nx';
const RAISED_SIGNS = ' ⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁻⁼⁽⁾ⁿˣ';
const LOWERED_SIGNS = ' ₀₁₂₃₄₅₆₇₈₉₊₋₋₌₍₎ₙₓ';

/** HTML from elsewhere in the forms that the editor knows, so that it arrives as it looked there. `plain` is the same as plain text. */
export function adaptPastedHtml(html: string, plain: string, findPerson: FindPerson): string {
  // Or from another one that is built like it: its paragraphs and its code are as they are here, the rest needn't be.
  const isFromEditor = html.includes('data-pm-slice');
  const body = bodyOf(html);
  keepWordsApart(body, plain);
  adaptMentions(body, findPerson);
  if (!isFromEditor && !HAS_OWN_EMPTY_LINES.test(html)) setApart(body);
  for (const text of body.querySelectorAll<HTMLElement>('[style*="white-space"]'))
    if (KEEPS_LINES.test(text.getAttribute('style')!)) text.style.whiteSpace = 'pre-wrap';
  for (const heading of body.querySelectorAll('li :is(h1, h2, h3, h4, h5, h6)')) heading.replaceWith(boldLine(heading));
  for (const raised of body.querySelectorAll(RAISED)) writeIn(RAISED_SIGNS, raised);
  for (const lowered of body.querySelectorAll(LOWERED)) writeIn(LOWERED_SIGNS, lowered);
  if (!isFromEditor) adaptCode(body);
  // Of a message, whose lines may begin with blanks. Before a link or a format these stay only in a paragraph.
  for (const line of body.querySelectorAll('.vm-text__line')) {
    const own = body.ownerDocument.createElement('p');
    own.append(...line.childNodes);
    line.replaceWith(own);
  }
  adaptTables(body);
  adaptItems(body);
  adaptNumbers(body);
  adaptLinks(body);
  // Beside what is seen, a formula holds its source.
  for (const formula of body.querySelectorAll('.katex')) {
    const source = formula.querySelector('annotation')?.textContent.trim();
    if (source) formula.replaceWith(`$${source}$`);
  }
  for (const box of body.querySelectorAll('li [type="checkbox"]')) {
    const item = box.closest('li')!;
    const line = [...item.querySelectorAll('p')].find((each) => each.closest('li') === item) ?? item;
    line.prepend(box.hasAttribute('checked') ? '[x] ' : '[ ] ');
    box.remove();
  }
  for (const picture of body.querySelectorAll('img')) if (EMOJI.test(picture.alt)) picture.replaceWith(picture.alt);
  for (const lineBreak of body.querySelectorAll('br')) adaptLineBreak(lineBreak);
  // Beside a block the editor would drop the blanks between formats, but not within one.
  return `<div>${body.innerHTML}</div>`;
}

function bodyOf(html: string): HTMLElement {
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  for (const unseen of body.querySelectorAll('style, script, [style*="display:none"], [style*="display: none"]')) unseen.remove();
  return body;
}

/**
 * Pages set words apart by style alone, and without it "2" and "12.50" would be another number. The plain text has the gap, behind the
 * same eight signs. Where these stand several times, they do so in the same order.
 */
function keepWordsApart(body: HTMLElement, plain: string): void {
  const gaps = new Map<string, boolean[]>();
  let signs = '';
  for (const word of plain.trim().toLowerCase().split(/\s+/)) {
    for (const [place, sign] of [...word].entries()) {
      signs = signs.slice(-8) + sign;
      if (!gaps.has(signs)) gaps.set(signs, []);
      gaps.get(signs)!.push(place === 0);
    }
  }
  // Taken from its beginning, a long one would have to move up each time.
  for (const places of gaps.values()) places.reverse();
  signs = '';
  let before: ChildNode | null = null;
  const nodes = body.ownerDocument.createTreeWalker(body, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT);
  while (nodes.nextNode()) {
    const node = nodes.currentNode as ChildNode;
    const text = node instanceof HTMLImageElement ? node.alt : node.nodeName === 'BR' ? '\n' : node.nodeValue;
    for (const sign of text?.toLowerCase() ?? '') {
      if (!sign.trim()) {
        before = null;
        continue;
      }
      signs = signs.slice(-8) + sign;
      const places = gaps.get(signs) ?? [];
      if (places.at(-1) && before && before !== node) setWordApart(node, before);
      // The HTML can have them more often, as when a picture has the same words.
      if (places.length > 1) places.pop();
      before = node;
    }
  }
}

function setWordApart(word: ChildNode, before: ChildNode): void {
  const shareOne = (kind: string) => word.parentElement!.closest(kind) === before.parentElement!.closest(kind);
  if (!shareOne(APART)) return;
  const isSameLine = shareOne(LINES);
  // The lines of code are read by their style.
  if (!isSameLine && word.parentElement!.closest(`pre, div${KEEPS_BLANKS}`)) return;
  // Of "12", "." and "50" a page makes one price.
  if ([before, word].some((node) => /^[.,:]$/.test(node.nodeValue ?? '') || node.parentElement!.closest('.katex'))) return;
  let place = word;
  while (!place.parentElement!.contains(before)) place = place.parentElement!;
  place.before(isSameLine ? ' ' : word.ownerDocument!.createElement('br'));
}

/** Elsewhere there is room below most paragraphs. Here that takes an empty line. */
function setApart(body: HTMLElement): void {
  for (const paragraph of body.querySelectorAll('p + p')) {
    const above = paragraph.previousElementSibling as HTMLElement;
    const isApart = [above, paragraph].some((line) => !line.textContent.trim() && !line.querySelector('img'));
    if (!isApart && !(parseFloat(above.style.marginBottom) < 0.01)) paragraph.before(body.ownerDocument.createElement('p'));
  }
}

/** In messages they have another form. Of people who can't be mentioned here only the name stays, whatever the clipboard says. */
function adaptMentions(body: HTMLElement, findPerson: FindPerson): void {
  for (const mention of body.querySelectorAll<HTMLElement>('[data-mentioneduserid], [data-type="mention"]')) {
    const person = findPerson(mention.dataset['mentioneduserid'] ?? mention.dataset['id'] ?? '');
    if (person) Object.assign(mention.dataset, { type: 'mention', id: person.id, label: person.name });
    else mention.replaceWith(mention.textContent);
  }
}

function adaptCode(body: HTMLElement): void {
  for (const block of body.querySelectorAll('pre')) {
    // Pages put the language's name and a button beside it.
    const code = block.querySelectorAll('code');
    block.textContent = linesOf(code.length === 1 ? code[0] : block).join('\n');
  }
  // Code editors colour each word, and put the blanks before a line into an element of their own, which would be dropped.
  for (const code of body.querySelectorAll(`div${KEEPS_BLANKS}`)) {
    if (!code.querySelector(':not(div, span, br), [data-type="mention"]'))
      code.replaceWith(...linesOf(code).map((line) => paragraph(line, body)));
  }
}

/**
 * The editor knows no cells. What stands in a table only for its place on the page comes out of it, and so does code, which pages
 * put beside the numbers of its lines. Most of these are drawn: then their cells are empty, or weren't copied.
 */
function adaptTables(body: HTMLElement): void {
  for (const table of body.querySelectorAll('table')) {
    const rows = [...table.rows].map(({ cells }) => [...cells]);
    const isCode = (cell: Element) => cell.matches(KEEPS_BLANKS) || !!cell.querySelector(KEEPS_BLANKS);
    const code = rows.map((cells) => cells.filter((cell) => isCode(cell) || cell.textContent.trim()));
    const hasBlocks = !!table.querySelector('table, ul, ol, pre, h1, h2, h3');
    const hasLines = (cell: Element) => isCode(cell) && linesOf(cell).length > 1;
    const isLayout = hasBlocks || rows.every((cells) => cells.length < 2) || (rows.length === 1 && rows[0].some(hasLines));
    const lineOf = (cells: Element[]) => cells.map((cell) => linesOf(cell).join(' ').replace(/\s+/g, ' ').trim()).join('\t');
    if (!hasBlocks && code.every((cells) => cells.length === 1 && isCode(cells[0]) && !hasLines(cells[0]))) {
      table.replaceWith(...code.map(([cell]) => paragraph(linesOf(cell).join(''), body)));
    } else if (!isLayout) table.replaceWith(...rows.map((cells) => paragraph(lineOf(cells), body)));
    else {
      const blocks = rows.flat().map((cell) => {
        const block = body.ownerDocument.createElement('div');
        block.append(...cell.childNodes);
        return block;
      });
      table.replaceWith(...blocks);
    }
  }
}

/** Some word processors write a list as paragraphs, which name their level and have the marker as text. */
function adaptItems(body: HTMLElement): void {
  let open: HTMLElement[] = [];
  for (const line of body.querySelectorAll('p[style*="mso-list"]')) {
    const drawn = line.querySelector('[style*="mso-list:"]');
    const marker = drawn?.textContent.trim() ?? '';
    const number = NUMBER.exec(marker)?.[1];
    if (!number && !BULLET.test(marker)) {
      drawn?.replaceWith(`${marker} `);
      continue;
    }
    drawn?.remove();
    if (line.previousElementSibling !== open[0]) open = [];
    const level = Number(/level(\d+)/.exec(line.getAttribute('style')!)?.[1] ?? 1);
    open.length = Math.min(open.length, level);
    const place = Math.min(open.length, level - 1);
    const item = body.ownerDocument.createElement('li');
    item.append(...line.childNodes);
    if (open[place]?.dataset['next'] !== (number ?? '')) {
      const list = body.ownerDocument.createElement(number ? 'ol' : 'ul');
      if (number) list.setAttribute('start', number);
      if (place > 0) open[place - 1].lastElementChild!.append(list);
      else line.before(list);
      open[place] = list;
    }
    open[place].append(item);
    open[place].dataset['next'] = number ? `${Number(number) + 1}` : '';
    line.remove();
  }
}

/** An item can have a number of its own. Here a list begins with it. */
function adaptNumbers(body: HTMLElement): void {
  for (const item of body.querySelectorAll<HTMLLIElement>('ol > li[value]')) {
    const list = item.parentElement as HTMLOListElement;
    const place = [...list.children].indexOf(item);
    if (list.start + place === item.value) continue;
    const rest = list.cloneNode() as HTMLOListElement;
    rest.start = item.value;
    rest.append(...[...list.children].slice(place));
    list.after(rest);
    if (place === 0) list.remove();
  }
}

/** "10⁵" would be another number without it. Words, as in "1st", stay as they are. */
function writeIn(signs: string, element: Element): void {
  const written = [...element.textContent].map((sign) => signs[PLAIN_SIGNS.indexOf(sign)]);
  if (written.every((sign) => sign)) element.textContent = written.join('');
}

/** The editor has no form for a link: it stands there as it is typed. One among other words is these words, unless it is a message's own. */
function adaptLinks(body: HTMLElement): void {
  for (const link of body.querySelectorAll('a[href]')) {
    const address = webAddressOf(link.getAttribute('href')!);
    const isAlone = link.textContent.trim() === body.textContent.trim();
    if (address && link.textContent.trim() && (isAlone || link.matches('.web-link[title]')))
      link.replaceWith(linkTo(link.textContent.trim(), address));
  }
}

/** The text as it looks, whether lines are made by blocks or by line breaks. */
function linesOf(element: Element): string[] {
  const lines: string[] = [];
  let isOpen = false;
  const close = () => {
    // A line break that ends its block begins no line.
    if (isOpen && lines.length > 1 && !lines.at(-1)) lines.pop();
    isOpen = false;
  };
  const write = (text: string) => {
    const [first, ...rest] = text.split('\n');
    if (isOpen) lines[lines.length - 1] += first;
    else lines.push(first);
    lines.push(...rest);
    isOpen = true;
  };
  const read = (node: Node) => {
    if (node.nodeName === 'BR') write('\n');
    else if (node instanceof Text) write(node.data);
    const isBlock = node instanceof Element && node.matches(LINES);
    if (isBlock) close();
    node.childNodes.forEach(read);
    if (isBlock) close();
  };
  element.childNodes.forEach(read);
  close();
  return lines;
}

function paragraph(line: string, { ownerDocument }: HTMLElement): HTMLElement {
  const element = ownerDocument.createElement('p');
  element.style.whiteSpace = 'pre';
  element.textContent = line;
  return element;
}

/** An item can't begin with a heading. */
function boldLine(heading: Element): HTMLElement {
  const { ownerDocument } = heading;
  const words = ownerDocument.createElement('strong');
  words.append(...heading.childNodes);
  const line = ownerDocument.createElement('p');
  line.append(words);
  return line;
}

/** Beside blocks a line break is an empty line, or no more than the end of one. */
function adaptLineBreak(lineBreak: Element): void {
  const [before, after] = (['previousSibling', 'nextSibling'] as const).map((side) => {
    let node = lineBreak[side];
    while (node instanceof Text && !node.data.trim()) node = node[side];
    return node;
  });
  const isBlock = (node: ChildNode | null) => node instanceof Element && node.matches(BLOCKS);
  const isInLine = !!lineBreak.closest('p, li, pre, h1, h2, h3, h4, h5, h6') || (before && !isBlock(before));
  if (!isInLine && (!after || after.nodeName === 'BR' || isBlock(after))) {
    lineBreak.replaceWith(lineBreak.ownerDocument.createElement('p'));
  } else if (isBlock(after)) lineBreak.remove();
  // The source's own line ends would make it two.
  else if (!after) while (lineBreak.nextSibling) lineBreak.nextSibling.remove();
}
