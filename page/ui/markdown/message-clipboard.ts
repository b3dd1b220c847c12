import { toMessageHtml } from './message-html';
import type { NameOf } from './message-syntax';
import { cleanMessageHtml } from './safe-html.pipe';

/** Copies a message as it is read, with its formats beside it for programs that take them. */
export async function copyMessage(markdown: string, nameOf: NameOf): Promise<void> {
  const html = cleanMessageHtml(toMessageHtml(markdown, nameOf));
  const contents = { 'text/plain': toPlainText(html), 'text/html': `<div style="white-space: pre-wrap">${html}</div>` };
  await navigator.clipboard.write([new ClipboardItem(contents)]);
}

/** A message's HTML as lines of text: with the markers of its lists, and a tab between the cells of a table. */
export function toPlainText(html: string): string {
  return linesOf(new DOMParser().parseFromString(html, 'text/html').body).join('\n');
}

function linesOf(parent: Element): string[] {
  return [...parent.children].flatMap((block) => {
    switch (block.nodeName) {
      case 'UL':
        return [...block.children].flatMap((item) => itemLines(item, '- '));
      case 'OL':
        return [...block.children].flatMap((item, index) => itemLines(item, `${(block as HTMLOListElement).start + index}. `));
      case 'TABLE':
        return [...block.querySelectorAll('tr')].map((row) => [...row.cells].map((cell) => cell.textContent).join('\t'));
      case 'BLOCKQUOTE':
        return linesOf(block);
      default:
        return [block.textContent];
    }
  });
}

function itemLines(item: Element, marker: string): string[] {
  return linesOf(item).map((line, index) => (index ? ' '.repeat(marker.length) : marker) + line);
}
