import type { ResolvedPos } from '@tiptap/pm/model';
import { type EditorState, type Selection, TextSelection, type Transaction } from '@tiptap/pm/state';
import { WEB_ADDRESS } from '../markdown/links';
import { NAMED_LINK } from '../markdown/message-syntax';

/** The editor has no form for links: they stand in it as they are typed, "[words](address)" or the address alone. */
const TYPED_LINK = new RegExp(`${NAMED_LINK.source}|${WEB_ADDRESS.source}`, 'giu');
/** In code an address is all that can be a link. */
const LINK_IN_CODE = new RegExp(WEB_ADDRESS, 'gi');
const PARTS = /^(!?\[).*(\]\()(\S+).*\)$/d;
const IS_LINK = new RegExp(`^(?:${NAMED_LINK.source})$`, 'iu');
/** An address right behind it would be read as a part of the word. */
const ENDS_IN_WORD = /[\p{L}\d\p{Pe}]$/u;
const REST_OF_WORD = /^[\p{L}\p{M}\d]*/u;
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

/** Words that can't be the name of a link stand before it. */
export function linkTo(words: string, address: string): string {
  const link = `[${words}](${address})`;
  if (words === address) return address;
  return IS_LINK.test(link) ? link : `${words} ${address}`;
}

export function linkAtCaret(state: EditorState): TypedLink | null {
  const { $head } = selectedText(state);
  const { parent, parentOffset } = $head;
  const text = parent.textBetween(0, parent.content.size, undefined, OBJECT);
  for (const { 0: source, index } of text.matchAll(parent.type.spec.code ? LINK_IN_CODE : TYPED_LINK)) {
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
  else if (
    empty ||
    !$from.sameParent($to) ||
    $from.parent.type.spec.code ||
    !IS_LINK.test(`[${tr.doc.textBetween(from, to)}](${address})`)
  )
    return insertApart(tr, $to, address);
  else tr.insert(to, schema.text(`](${address})`)).insert(from, schema.text('[')); // formats are the words' alone
  return tr.setSelection(TextSelection.create(tr.doc, tr.mapping.map(link?.whole[1] ?? to))).scrollIntoView();
}

/** Beside the word at which the place is, and never in it. */
function insertApart(tr: Transaction, { parent, parentOffset, pos }: ResolvedPos, address: string): Transaction {
  const text = parent.textBetween(0, parent.content.size, undefined, OBJECT);
  const isInWord = ENDS_IN_WORD.test(text.slice(0, parentOffset));
  const rest = isInWord ? REST_OF_WORD.exec(text.slice(parentOffset))![0].length : 0;
  const blankAfter = ENDS_IN_WORD.test(text.charAt(parentOffset + rest)) ? ' ' : '';
  tr.insertText(`${isInWord ? ' ' : ''}${address}${blankAfter}`, pos + rest);
  return tr.setSelection(TextSelection.create(tr.doc, tr.mapping.map(pos + rest))).scrollIntoView();
}

/** Ctrl+A selects the paragraphs, and what is written beside them would become paragraphs of its own. */
export function selectedText({ selection: { $anchor, $head } }: EditorState): Selection {
  return TextSelection.between($anchor, $head);
}
