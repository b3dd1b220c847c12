import { filmWithoutNotes } from './film-notes';

/** Texts count by their letters' codes. */
const bytes = (...parts: (string | number)[]) =>
  parts.flatMap((part) => (typeof part === 'string' ? [...part].map((letter) => letter.charCodeAt(0)) : part));
const NOTE = 'taken at home by Ana';
const ZEROS = '\0'.repeat(NOTE.length);

const box = (type: string, ...content: (string | number)[]) => bytes(0, 0, 0, bytes(...content).length + 8, type, ...content);
const mp4 = (...notes: [number[], number[]]) => [
  ...box('ftyp', 1),
  ...bytes(0, 0, 0, 1, 'mdat', 0, 0, 0, 0, 0, 0, 0, 18, 2, 3),
  ...box('moov', ...notes[0], ...box('trak', 4), ...notes[1]),
  ...box('free', 5),
  ...bytes(0, 0, 0, 1, 'cut off'),
];

const chunk = (type: string, content: string) => bytes(type, content.length, 0, 0, 0, content, content.length % 2 ? 0 : '');
const avi = (note: number[]) =>
  bytes('RIFF', 0, 1, 0, 0, 'AVI ', ...chunk('LIST', 'hdrl1'), ...note, ...chunk('LIST', 'movi23'), ...chunk('idx1', '4'));

const element = (type: string, ...content: (string | number)[]) => bytes(type, 0x80 + bytes(...content).length, ...content);
const mkv = (title: number[], tags: number[]) => [
  ...element('\x1aE\xdf\xa3', 1),
  ...bytes('\x18S\x80g', 1, 255, 255, 255, 255, 255, 255, 255), // of a length that was not known yet
  ...element('\x15I\xa9f', ...element('D\x89', 2), ...title),
  ...element('\x1fC\xb6u', 3),
  ...bytes(...tags),
  ...element('\x1cS\xbbk', 4),
];

it.each([
  ['MP4', mp4(box('udta', NOTE), box('meta', NOTE)), mp4(box('free', ZEROS), box('free', ZEROS))],
  ['AVI', avi(chunk('LIST', `INFO${NOTE}`)), avi(chunk('JUNK', `\0\0\0\0${ZEROS}`))],
  [
    'MKV',
    mkv(element('{\xa9', 'Home'), element('\x12T\xc3g', NOTE)),
    mkv(element('\xec', 0, 0, 0, 0, 0), bytes('\xec', 1, 0, 0, 0, 0, 0, 0, NOTE.length - 4, ZEROS.slice(4))),
  ],
  ['another kind', bytes('FLV', NOTE), bytes('FLV', NOTE)],
])('leaves all but the notes of a film as it was and at its place: %s', async (_, original, bare) => {
  const film = await filmWithoutNotes(new File([new Uint8Array(original)], 'film', { type: 'video/mp4' }));
  expect([...new Uint8Array(await film.arrayBuffer())]).toEqual(bare);
});
