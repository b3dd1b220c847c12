/** Pixels by which a piece may be too wide and still count as fitting. */
const WIDTH_TOLERANCE_PX = 12;

type Measure = (text: string) => number;

/** Cuts an announcement into pieces that each fit the strip: at line ends, between words and, if need be, inside one. */
export function extractAnnouncementSegments(text: string, width: number, measure: Measure): string[] {
  return text.split('\n').flatMap((line) => breakSegmentOnWords(line, width, measure));
}

/** The word that begins a line is taken whole, however wide it is. */
function breakSegmentOnWords(line: string, width: number, measure: Measure): string[] {
  const pieces: string[] = [];
  for (const word of line.match(/\S+/g) ?? []) {
    const last = pieces.length - 1;
    if (last < 0) pieces.push(word);
    else if (measure(`${pieces[last]} ${word}`) <= width + WIDTH_TOLERANCE_PX) pieces[last] += ` ${word}`;
    else pieces.push(...splitLongWord(word, width, measure));
  }
  return pieces;
}

function splitLongWord(word: string, width: number, measure: Measure): string[] {
  const parts: string[] = [];
  for (const character of word) {
    const last = parts.length - 1;
    if (last >= 0 && measure(parts[last] + character) <= width) parts[last] += character;
    else parts.push(character);
  }
  return parts;
}

/** Measures text in the element's font without laying it out. */
export function textMeasureOf(element: Element): Measure {
  const context = new OffscreenCanvas(1, 1).getContext('2d');
  if (!context) return (text) => text.length * 8;
  const { fontWeight, fontSize, fontFamily } = getComputedStyle(element);
  context.font = `${fontWeight} ${fontSize} ${fontFamily}`;
  return (text) => context.measureText(text).width;
}
