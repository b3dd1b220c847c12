/** Also the vowel signs of Hebrew and Arabic, which most writers leave out. */
const ACCENTS = /[\u0300-\u036f\u0591-\u05bd\u05bf\u05c1\u05c2\u05c4\u05c5\u05c7\u064b-\u065f\u0670\u0640]/g;

/**
 * The form in which a text and what is searched for are compared: without case and accents, and with one kind of apostrophe.
 * Capitals also make "ß" the same as "ss", and a Greek final sigma the same as any other.
 */
export function searchForm(text: string): string {
  return text.normalize('NFKD').replace(ACCENTS, '').replace(/[‘’]/g, "'").normalize('NFC').toUpperCase();
}

export function holdsText(text: string | null | undefined, searched: string): boolean {
  return searchForm(text ?? '').includes(searchForm(searched));
}
