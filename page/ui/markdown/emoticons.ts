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

/** The emoticon in which the text ends, if any. */
export function emoticonAtEnd(text: string): string | undefined {
  return [text.slice(-3), text.slice(-2)].find((end) => emoMap.has(end));
}

/** Replaces the emoticons that stand between two blanks. */
export function replaceSpacedEmoticons(text: string): string {
  return text.replace(/(?<= )\S{2,3}(?= )/g, (word) => getEmoji(word) ?? word);
}
