import { DOMParser as EditorParser, type Node, type ResolvedPos, Slice } from '@tiptap/pm/model';
import type { EditorView } from '@tiptap/pm/view';
import { toEditorHtml } from '../markdown/editor-html';
import { getFirstLinkFromMsg } from '../markdown/links';
import type { NameOf } from '../markdown/message-syntax';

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
  if (html && text !== getFirstLinkFromMsg(text)) return false;

  const { body } = new DOMParser().parseFromString(toEditorHtml(text, nameOf, 'typed'), 'text/html');
  const { content } = EditorParser.fromSchema(schema).parse(body, { preserveWhitespace: true });
  view.dispatch(tr.replaceSelection(joinedTo(new Slice(content, 0, 0), view)).scrollIntoView());
  return true;
}

/**
 * A first or last paragraph joins the line that it is pasted into, and items join items that are marked or counted alike. Else a list
 * or a quote stays whole.
 */
export function joinedTo({ content, openStart, openEnd }: Slice, { state }: EditorView): Slice {
  const list = state.selection.$from.node(-2);
  const most = Slice.maxOpen(content);
  const openness = (edge: Node | null, longest: number) => {
    if (list && edge?.sameMarkup(list)) return longest;
    return edge?.type.name === 'paragraph' ? 1 : 0;
  };
  return new Slice(
    content,
    Math.max(openStart, openness(content.firstChild, most.openStart)),
    Math.max(openEnd, openness(content.lastChild, most.openEnd)),
  );
}

export function clipboardText(_: Slice, { state: { doc, selection } }: EditorView): string {
  return linesIn(doc, selection.from, selection.to);
}

/** As plain text: a line for each paragraph, with the markers of lists. A part of a line has none. */
export function linesIn(doc: Node, from: number, to: number): string {
  const lines: string[] = [];
  doc.nodesBetween(from, to, (node, position) => {
    if (!node.isTextblock) return true;
    const [start, end] = [position + 1, position + 1 + node.content.size];
    const text = wordsIn(node, Math.max(from - start, 0), Math.min(to, end) - start);
    lines.push(from < start || (from === start && to >= end) ? markerOf(doc.resolve(start)) + text : text);
    return false;
  });
  return lines.join('\n');
}

export function wordsIn(textblock: Node, from: number, to: number): string {
  return textblock.textBetween(from, to, undefined, ({ type, attrs }) => (type.name === 'mention' ? `@${attrs['label']}` : '\n'));
}

function markerOf($place: ResolvedPos): string {
  let marker = '';
  for (let depth = 2; depth < $place.depth; depth++) {
    if ($place.node(depth).type.name !== 'listItem') continue;
    const list = $place.node(depth - 1);
    const own = list.type.name === 'orderedList' ? `${list.attrs['start'] + $place.index(depth - 1)}. ` : '- ';
    marker = ' '.repeat(marker.length) + ($place.index(depth) === 0 ? own : ' '.repeat(own.length));
  }
  return marker;
}
