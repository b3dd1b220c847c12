import { type EditorState, TextSelection, type Transaction } from '@tiptap/pm/state';
import { WEB_ADDRESS } from '../markdown/links';
import { NAMED_LINK } from '../markdown/message-syntax';

/** The editor has no form for links: they stand in it as they are typed, "[words](address)" or the address alone. */
const TYPED_LINK = new RegExp(`${NAMED_LINK.source}|${WEB_ADDRESS.source}`, 'giu');
const PARTS = /^(!?\[).*(\]\()(\S+).*\)$/d;
/** Keeps the place of a mention or a line break. */
const OBJECT = '\ufffc';

/** Where the link around the caret is, and where its address and its two brackets. */
interface TypedLink {
  address: string;
  whole: Range;
  target: Range;
  brackets: Range[];
}
type Range = readonly [from: number, to: number];

export function linkAtCaret({ selection: { $head } }: EditorState): TypedLink | null {
  const { parent, parentOffset } = $head;
  const text = parent.textBetween(0, parent.content.size, undefined, OBJECT);
  for (const { 0: source, index } of text.matchAll(TYPED_LINK)) {
    if (parentOffset < index || parentOffset > index + source.length) continue;
    const start = $head.start() + index;
    const whole = [start, start + source.length] as const;
    const parts = PARTS.exec(source)
      ?.indices?.slice(1)
      .map(([from, to]) => [start + from, start + to] as const);
    if (!parts) return { address: source, whole, target: whole, brackets: [] };
    const [opening, middle, target] = parts;
    const address = source.slice(target[0] - start, target[1] - start);
    return { address, whole, target, brackets: [opening, [middle[0], whole[1]]] };
  }
  return null;
}

/** Leads the link at the caret elsewhere, or makes one of the selected words. Without an address only the words stay. */
export function setLink(state: EditorState, address: string): Transaction {
  const { selection, tr } = state;
  const { from, to, $from, $to } = selection;
  const link = linkAtCaret(state);
  if (link && address) tr.insertText(address, ...link.target);
  else if (link) for (const range of (link.brackets.length ? link.brackets : [link.whole]).toReversed()) tr.delete(...range);
  else if (!address) return tr;
  else if (selection.empty || !$from.sameParent($to)) tr.insertText(address, to);
  else tr.insertText(`](${address})`, to).insertText('[', from);
  return tr.setSelection(TextSelection.create(tr.doc, tr.mapping.map(link?.whole[1] ?? to))).scrollIntoView();
}
