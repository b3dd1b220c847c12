import { toWholeMessageHtml } from './message-html';
import { LONGEST_MARKDOWN, type NameOf } from './message-syntax';
import { cleanMessageHtml } from './safe-html.pipe';

export async function copyMessage(markdown: string, nameOf: NameOf): Promise<void> {
  await navigator.clipboard.write([new ClipboardItem(clipboardContents(markdown, nameOf))]);
}

/** The message as it is read, by type: as text, and with its formats for programs that take them. */
export function clipboardContents(markdown: string, nameOf: NameOf): Record<string, string> {
  if (markdown.length > LONGEST_MARKDOWN) return { 'text/plain': markdown };
  const html = cleanMessageHtml(toWholeMessageHtml(markdown, nameOf));
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  return { 'text/plain': linesOf(body).join('\n'), 'text/html': `<div style="white-space: pre-wrap">${html}</div>` };
}

/** What is selected, as it is seen: with the markers of lists, which browsers leave out. They stand in the page while it is read. */
export function selectedText(selection: Selection): string {
  const markers: [Text, string][] = [];
  const indents = new Map<Element | null, number>();
  const { commonAncestorContainer: around } = selection.getRangeAt(0);
  // Several items of one list have that list around them.
  const message = selection.toString().trim().includes('\n') && around.parentElement?.closest('.vm-text');
  const scope = message || around;
  const lists = scope instanceof Element ? [...scope.querySelectorAll<HTMLOListElement>('.vm-text :is(ul, ol)')] : [];
  for (const list of lists.filter((each) => selection.containsNode(each, true))) {
    const indent = indents.get(list.closest('li')) ?? 0;
    for (const [index, item] of [...list.children].entries()) {
      const marker = ' '.repeat(indent) + (list.nodeName === 'OL' ? `${list.start + index}. ` : '- ');
      const text = document.createTreeWalker(item, NodeFilter.SHOW_TEXT).nextNode();
      if (text) markers.unshift([text as Text, marker]);
      indents.set(item, marker.length);
    }
  }
  for (const [text, marker] of markers) text.insertData(0, marker);
  const selected = selection.toString();
  for (const [text, marker] of markers) text.deleteData(0, marker.length);
  return selected;
}

/** With the markers of lists, and a tab between the cells of a table. */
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
