import { DOMParser as EditorParser, type Node, Slice } from '@tiptap/pm/model';
import type { EditorView } from '@tiptap/pm/view';
import { toEditorHtml } from '../markdown/editor-html';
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
  if (html && !HAS_TABLE.test(html)) return false;

  const { body } = new DOMParser().parseFromString(toEditorHtml(text, nameOf), 'text/html');
  const { content } = EditorParser.fromSchema(schema).parse(body, { preserveWhitespace: true });
  // A first or last paragraph joins the line that it is pasted into; a list or a quote stays whole.
  const openness = (edge: Node | null) => (edge?.type.name === 'paragraph' ? 1 : 0);
  view.dispatch(
    tr.replaceSelection(new Slice(content, openness(content.firstChild), openness(content.lastChild))).scrollIntoView(),
  );
  return true;
}

/** Copied from an editor or a word processor, where a paragraph is a line, and empty lines are paragraphs of their own. */
const HAS_OWN_EMPTY_LINES = /data-pm-slice|class="?Mso|<p [^>]*margin-bottom: ?0/i;

/** Elsewhere paragraphs stand apart; here that takes an empty line. */
export function spaceParagraphs(html: string): string {
  return HAS_OWN_EMPTY_LINES.test(html) ? html : html.replace(/<\/p>\s*<p(?=[\s>])/g, '</p><p></p><p');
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
