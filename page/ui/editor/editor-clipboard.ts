import { DOMParser as EditorParser, type Node, Slice } from '@tiptap/pm/model';
import type { EditorView } from '@tiptap/pm/view';
import { toEditorHtml } from '../markdown/editor-html';
import { getFirstLinkFromMsg } from '../markdown/links';
import type { NameOf } from '../markdown/message-syntax';

/** The editor knows no cells, so the clipboard's plain text says it better: a line for each row, and a tab between cells. */
const HAS_TABLE = /<table[\s>]/i;

/** Reads pasted plain text as Markdown. False leaves the paste to the editor: HTML, and all that goes into code. */
export function pastePlainText(view: EditorView, { clipboardData }: ClipboardEvent, nameOf: NameOf): boolean {
  const text = clipboardData?.getData('text/plain');
  const { selection, schema, storedMarks, tr } = view.state;
  if (!text || selection.$from.parent.type.spec.code) return false;
  if (schema.marks['code'].isInSet(storedMarks ?? selection.$from.marks())) {
    view.dispatch(tr.insertText(text.replace(/\r?\n/g, ' ')).scrollIntoView());
    return true;
  }
  const html = clipboardData?.getData('text/html');
  // Some browsers put the page's title into the HTML of an address.
  if (html && !HAS_TABLE.test(html) && text !== getFirstLinkFromMsg(text)) return false;

  const { body } = new DOMParser().parseFromString(toEditorHtml(text, nameOf, 'typed'), 'text/html');
  const { content } = EditorParser.fromSchema(schema).parse(body, { preserveWhitespace: true });
  // A first or last paragraph joins the line that it is pasted into; a list or a quote stays whole.
  const openness = (edge: Node | null) => (edge?.type.name === 'paragraph' ? 1 : 0);
  view.dispatch(
    tr.replaceSelection(new Slice(content, openness(content.firstChild), openness(content.lastChild))).scrollIntoView(),
  );
  return true;
}

/** Copied from a word processor, where a paragraph is a line, and empty lines are paragraphs of their own. */
const HAS_OWN_EMPTY_LINES = /class="?Mso|<p [^>]*margin-bottom: ?0/i;

const BLOCKS =
  'address, article, blockquote, div, dl, h1, h2, h3, h4, h5, h6, header, footer, hr, ol, p, pre, section, table, ul';
const EMOJI = /^\p{Extended_Pictographic}/u;

/** Other programs' HTML with its empty lines as paragraphs, and with the emoji that they draw as pictures. */
export function adaptPastedHtml(html: string): string {
  if (html.includes('data-pm-slice')) return html;
  // Elsewhere paragraphs stand apart; here that takes an empty line.
  const spaced = HAS_OWN_EMPTY_LINES.test(html) ? html : html.replace(/<\/p>\s*<p(?=[\s>])/g, '</p><p></p><p');
  const { body } = new DOMParser().parseFromString(spaced, 'text/html');
  for (const picture of body.querySelectorAll('img')) if (EMOJI.test(picture.alt)) picture.replaceWith(picture.alt);
  // The editor has no form for a link, and a message's own would lose its address.
  for (const link of body.querySelectorAll('.web-link[title]')) {
    link.replaceWith(`[${link.textContent}](${link.getAttribute('href')})`);
  }
  for (const lineBreak of body.querySelectorAll('br')) {
    if (isLineOfItsOwn(lineBreak)) lineBreak.replaceWith(body.ownerDocument.createElement('p'));
  }
  return body.innerHTML;
}

function isLineOfItsOwn(lineBreak: Element): boolean {
  const [before, after] = (['previousSibling', 'nextSibling'] as const).map((side) => {
    let node = lineBreak[side];
    while (node instanceof Text && !node.data.trim()) node = node[side];
    return node;
  });
  const isOneOf = (node: ChildNode | null, kinds: string) => !node || (node instanceof Element && node.matches(kinds));
  return !lineBreak.closest('p, li, pre, h1, h2, h3, h4, h5, h6') && isOneOf(before, BLOCKS) && isOneOf(after, `br, ${BLOCKS}`);
}

/** The selection as plain text: a line for each paragraph, and "- " before those that are list items. */
export function clipboardText({ content }: Slice): string {
  const lines: string[] = [];
  content.descendants((node, _position, parent) => {
    if (!node.isTextblock) return true;
    const text = node.textBetween(0, node.content.size, undefined, (leaf) =>
      leaf.type.name === 'mention' ? `@${leaf.attrs['label']}` : '\n',
    );
    lines.push(parent?.type.name === 'listItem' ? `- ${text}` : text);
    return false;
  });
  return lines.join('\n');
}
