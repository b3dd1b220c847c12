import { Index } from 'flexsearch';

/** Every beginning of a word is indexed, so a pasted key or address must not count in its whole length. */
const LONGEST_WORD = 24;
const ACCENTS = /[\u0300-\u036f]/g;
const WORD = /[\p{L}\p{N}\p{M}]+/gu;
const WRITTEN_WITHOUT_SPACES = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}]/u;

const segmenter = new Intl.Segmenter(undefined, { granularity: 'word' });

/** Finds the entries in which every word of a query begins a word, whatever the case and the accents. */
export class TextIndex<Entry> {
  // The library's own encoder folds letters together and so finds what does not match.
  private readonly index = new Index({ tokenize: 'forward', resolution: 1, fastupdate: true, encode: wordsOf });
  private readonly numbers = new Map<string, number>();
  private readonly entries: Entry[] = [];

  /** Adds the entry, or replaces the one of that id. */
  set(id: string, text: string, entry: Entry): void {
    const number = this.numbers.get(id) ?? this.entries.length;
    this.numbers.set(id, number);
    this.entries[number] = entry;
    this.index.remove(number);
    this.index.add(number, text);
  }

  delete(id: string): void {
    const number = this.numbers.get(id);
    if (number !== undefined) this.index.remove(number);
  }

  /** All that match, in no particular order. */
  find(query: string): Entry[] {
    return this.index.search(query, { limit: this.entries.length }).map((number) => this.entries[number as number]);
  }
}

function wordsOf(text: string): string[] {
  const plain = text.normalize('NFKD').replace(ACCENTS, '').normalize('NFC').toLowerCase();
  const runs: string[] = plain.match(WORD) ?? [];
  const words = WRITTEN_WITHOUT_SPACES.test(plain)
    ? runs.flatMap((run) => Array.from(segmenter.segment(run), ({ segment }) => segment))
    : runs;
  return words.map((word) => word.slice(0, LONGEST_WORD));
}
