const emoMap: ReadonlyMap<string, string> = new Map(
  Object.entries({
    '😀': [':D', ':d'],
    '😄': [':-D', ':-d'],
    '🙂': [':)', ':-)'],
    '😞': [':(', ':-('],
    '😝': [':P', ':p'],
    '😛': [':-P', ':-p'],
    '😮': [':O', ':o', ':-O', ':-o'],
    '😕': [':/'],
    '😑': ['-_-'],
    '❤️': ['<3'],
    '👍': ['(Y)', '(y)'],
  }).flatMap(([emoji, emoticons]) => emoticons.map((emoticon) => [emoticon, emoji] as const)),
);

/** The emoji for exactly this emoticon. */
export function getEmoji(text: string): string | undefined {
  return emoMap.get(text);
}

/** Also the end of "D:/", "g(y)", "x<3" and "example.org/a:d", so after a word these are none, and the end of "(;_:)". */
const AMBIGUOUS = /[\p{L}\p{N}/)\]](?::[/a-z]|\(y\)|<3)$|\([^\s()\p{L}\p{N}]+:\)$/iu;

/** The emoticon in which the text ends, if any. */
export function emoticonAtEnd(text: string): string | undefined {
  return AMBIGUOUS.test(text) ? undefined : [text.slice(-3), text.slice(-2)].find((end) => emoMap.has(end));
}
