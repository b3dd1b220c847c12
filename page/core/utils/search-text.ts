import { getUniqueItems, sortedBy } from './lists';

/** Also the vowel signs of Hebrew and Arabic, which most writers leave out. */
const ACCENTS = /[\u0300-\u036f\u0591-\u05bd\u05bf\u05c1\u05c2\u05c4\u05c5\u05c7\u064b-\u065f\u0670\u0640]/g;

/** Capitals that Unicode takes for letters of their own, though most people search for them without stroke or as two. */
const PLAIN_LETTERS: Record<string, string> = { Ø: 'O', Ł: 'L', Đ: 'D', Ð: 'D', Ħ: 'H', Ŧ: 'T', Þ: 'TH', Æ: 'AE', Œ: 'OE' };
const OTHER_LETTERS = new RegExp(`[${Object.keys(PLAIN_LETTERS).join('')}]`, 'g');

const JOINTS = /(?<=[\p{L}\p{M}\p{N}])['‘’\p{Pd}]/gu;

/**
 * The form in which a text and what is searched for are compared: without case and accents, and with one kind of apostrophe.
 * Capitals also make "ß" the same as "ss", and a Greek final sigma the same as any other.
 */
export function searchForm(text: string): string {
  const capitals = text.normalize('NFKD').replace(ACCENTS, '').replace(/[‘’]/g, "'").normalize('NFC').toUpperCase();
  return capitals.replace(OTHER_LETTERS, (letter) => PLAIN_LETTERS[letter]);
}

export function holdsText(text: string | null | undefined, searched: string): boolean {
  return searchForm(inOnePiece(text ?? '')).includes(searchForm(inOnePiece(searched)));
}

/** Many look for "O'Neil" and "Anna-Lena" as "oneil" and "annalena". */
export function inOnePiece(text: string): string {
  return text.replace(JOINTS, '');
}

/**
 * The items that hold the text, or its words in another order. Enter takes the first one, which "Dan" wants to be Dan, not Danuta, and
 * least of all Jordan: those who fit best go first in their section, and the section of the best one before the other sections.
 */
export function found<Item>(
  items: readonly Item[],
  searched: string,
  textsOf: (item: Item) => readonly (string | null | undefined)[],
  sectionOf: (item: Item) => unknown = () => undefined,
): Item[] {
  if (!searched) return [...items];
  const fitOf = fitTo(searched);
  const fits = new Map(items.map((item) => [item, Math.max(0, ...textsOf(item).map((text) => fitOf(text ?? '')))]));
  const best = sortedBy(
    items.filter((item) => fits.get(item)),
    (item) => -fits.get(item)!,
  );
  const sections = getUniqueItems(best.map(sectionOf));
  return sortedBy(best, (item) => sections.indexOf(sectionOf(item)));
}

/** 0 for a text that does not hold what is searched. It is better held from the beginning of words, in order, and by whole words. */
function fitTo(searched: string): (text: string) => number {
  const phrase = searchForm(inOnePiece(searched));
  const words = searchForm(searched.replace(JOINTS, ' ')).match(/[^\s.,]+/g) ?? [phrase];
  return (text) => {
    const forms = searchForm(`${asWords(text)} \n ${inOnePiece(text)} `);
    const isHeld = forms.includes(phrase);
    const hasWords = (end: '' | ' ') => words.every((word) => forms.includes(` ${word}${end}`));
    return hasWords('') ? 2 + Number(isHeld) + Number(hasWords(' ')) : Number(isHeld);
  };
}

/** With a blank before each word, and nothing else between them. */
function asWords(text: string): string {
  return ` ${text}`.replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ');
}
