import { searchForm } from '@core/utils/search-text';
import { Index } from 'flexsearch';

/** Every beginning of a word is indexed, so a pasted key or address must not count in its whole length. */
const LONGEST_WORD = 24;
/** Each emoji is a word, also one that is made of several. */
const WORD =
  /\p{RI}{2}|\p{Extended_Pictographic}[\p{EMod}\ufe0f]*(?:\u200d\p{Extended_Pictographic}[\p{EMod}\ufe0f]*)*|[\p{L}\p{N}\p{M}]+/gu;
/** The colours of an emoji, which not every keyboard writes. */
const COLOURS = /[\ufe0f\p{EMod}]/gu;
/**
 * "+49 (170) 123-4567" is the same number as "+49 170 1234567", and "1.249" the same as "1249". "E-mail" and "O'Neil" are the same
 * words as "email" and "oneil".
 */
const IN_PIECES = /\d+(?:[\s()/.,'\p{Pd}]{1,3}\d+)+|\p{L}+(?:['\p{Pd}]\p{L}+)+/gu;
const PIECE = /[\p{L}\p{N}]+/gu;
/** What is shorter is found by its pieces. */
const SHORTEST_JOINED = 4;
/** An account's number, which is printed in groups of four. */
const ACCOUNT = /(?=[A-Z]+\d)[A-Z\d]{12,}/g;
const WRITTEN_WITHOUT_SPACES = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}]/u;

/** In Japanese a loan word often ends another one, "東京タワー", and is looked for alone. */
const LOAN_WORD_OR_OTHER = /\p{sc=Katakana}[\p{sc=Katakana}ー]*|\P{sc=Katakana}+/gu;

const segmenter = new Intl.Segmenter(undefined, { granularity: 'word' });

/**
 * Finds the entries in which every word of a query begins a word, whatever the case and the accents.
 *
 * The beginnings are indexed once for each different word, and a word lists its entries. Indexing them for each entry takes
 * several times the time and the memory.
 */
export class TextIndex<Entry> {
  // The library's own encoder folds letters together and so finds what does not match.
  private readonly vocabulary = new Index({ tokenize: 'forward', resolution: 1, encode: (word) => [word] });
  private readonly indexesByWord = new Map<string, number[]>();
  private readonly indexById = new Map<string, number>();
  /** A deleted or replaced entry leaves a gap, so no word's list ever needs searching. */
  private readonly entries: (Entry | undefined)[] = [];

  /** Adds the entry, or replaces the one of that id. */
  set(id: string, text: string, entry: Entry): void {
    this.delete(id);
    const index = this.entries.push(entry) - 1;
    this.indexById.set(id, index);
    const plain = searchForm(text);
    for (const word of [...wordsOf(plain), ...joinedPiecesOf(plain)]) {
      const indexes = this.indexesByWord.get(word);
      if (indexes) indexes.push(index);
      else this.addWord(word, index);
    }
  }

  delete(id: string): void {
    const index = this.indexById.get(id);
    if (index !== undefined) this.entries[index] = undefined;
  }

  /** All that match, in no particular order. */
  find(query: string): Entry[] {
    const plain = searchForm(query);
    const joined = plain.replace(IN_PIECES, (pieces) => pieces.match(PIECE)!.join(''));
    const grouped = plain.replace(ACCOUNT, (number) => number.match(/.{1,4}/g)!.join(' '));
    const forms = new Set([plain, joined, grouped]);
    const indexes = new Set([...forms].flatMap((form) => this.indexesOfAll(wordsOf(form))));
    return [...indexes].map((index) => this.entries[index]).filter((entry) => entry !== undefined);
  }

  private indexesOfAll(beginnings: string[]): number[] {
    const [first = [], ...others] = beginnings.map((beginning) => this.indexesWith(beginning));
    return [...first].filter((index) => others.every((indexes) => indexes.has(index)));
  }

  private addWord(word: string, index: number): void {
    this.indexesByWord.set(word, [index]);
    this.vocabulary.add(word, word);
  }

  private indexesWith(beginning: string): Set<number> {
    const words = this.vocabulary.search(beginning, { limit: this.indexesByWord.size }) as string[];
    return new Set(words.flatMap((word) => this.indexesByWord.get(word) ?? []));
  }
}

function wordsOf(plain: string): string[] {
  const runs: string[] = plain.match(WORD) ?? [];
  const words = WRITTEN_WITHOUT_SPACES.test(plain)
    ? runs
        .flatMap((run) => run.match(LOAN_WORD_OR_OTHER)!)
        .flatMap((run) => Array.from(segmenter.segment(run), ({ segment }) => segment))
    : runs;
  return words.map((word) => word.replace(COLOURS, '').slice(0, LONGEST_WORD));
}

/** From each piece on: the first ones are often left out. */
function joinedPiecesOf(plain: string): string[] {
  return (plain.match(IN_PIECES) ?? []).flatMap((run) => {
    const pieces = run.match(PIECE)!;
    const joined = pieces.slice(0, -1).map((_, start) =>
      pieces
        .slice(start, start + LONGEST_WORD)
        .join('')
        .slice(0, LONGEST_WORD),
    );
    return joined.filter(({ length }) => length >= SHORTEST_JOINED);
  });
}
