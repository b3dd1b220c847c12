import { type EditorState, type Selection, TextSelection, type Transaction } from '@tiptap/pm/state';
import { WEB_ADDRESS } from '../markdown/links';
import { LINK_NAME, NAMED_LINK } from '../markdown/message-syntax';

/** The editor has no form for links: they stand in it as they are typed, "[words](address)" or the address alone. */
const TYPED_LINK = new RegExp(`${NAMED_LINK.source}|${WEB_ADDRESS.source}`, 'giu');
const PARTS = /^(!?\[).*(\]\()(\S+).*\)$/d;
const IS_NAME = new RegExp(`^${LINK_NAME.source}$`);
/** An address right behind it would be read as a part of the word. */
const ENDS_IN_WORD = /[\p{L}\d\p{Pe}]$/u;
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

export function linkAtCaret(state: EditorState): TypedLink | null {
  const { $head } = selectedText(state);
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
  const { schema, tr } = state;
  const { from, to, empty, $from, $to } = selectedText(state);
  const link = linkAtCaret(state);
  if (link && address) tr.insertText(address, ...link.target);
  else if (link) for (const range of (link.brackets.length ? link.brackets : [link.whole]).toReversed()) tr.delete(...range);
  else if (!address) return tr;
  else if (empty || !$from.sameParent($to) || !IS_NAME.test(tr.doc.textBetween(from, to)))
    tr.insertText(ENDS_IN_WORD.test($to.nodeBefore?.text ?? '') ? ` ${address}` : address, to);
  else tr.insert(to, schema.text(`](${address})`)).insert(from, schema.text('[')); // formats are the words' alone
  return tr.setSelection(TextSelection.create(tr.doc, tr.mapping.map(link?.whole[1] ?? to))).scrollIntoView();
}

/** Ctrl+A selects the paragraphs, and what is written beside them would become paragraphs of its own. */
function selectedText({ selection: { $anchor, $head } }: EditorState): Selection {
  return TextSelection.between($anchor, $head);
}
