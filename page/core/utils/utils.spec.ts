import { environment } from '../environment';
import { contactInfoParser } from '../files/contact-card';
import { getFileContentType, isMedia, isMediaInDb } from '../files/file-kinds';
import { getUpdatedHeightAndWidth } from '../files/media-rules';
import { getMimeTypeForProvidedFile } from '../files/mime-types';
import {
  generateMessageOrderId,
  generateMessageSortingId,
  mentionedIds,
  MessageContentType as Type,
  type RelayJson,
  toRelayJson,
} from '../records';
import { getDurationFromSeconds } from './dates';
import { binarySearchInDataList, sortedByName, SortOrder } from './lists';
import { isLastLoginOld, setLastAppCloseTime, setLastOfflineTime } from '../device/stored-keys';
import { found, holdsText } from './search-text';
import { isValidUrl, makeFilenameCompatible, removeControlCharactersRegex } from './text-patterns';
import { extractYoutubeVideoId } from './youtube';

afterEach(() => localStorage.clear());

it.each([
  [{ conversationRefId: 'c', threadId: 'root' }, 'root'],
  [{ conversationRefId: 'c', threadId: 'm' }, 'c'],
  [{ conversationRefId: 'c', threadId: '' }, 'c'],
  [{ conversationRefId: '' }, 'null'],
])('sorts the message %j under %s', (place, base) => {
  const orderId = generateMessageOrderId(7, 42);
  expect(generateMessageSortingId({ messageId: 'm', orderId, ...place })).toBe(`${base}_0000000000000007_0000000000000042`);
});

it.each([
  [0, 500, 330, 342],
  [1000, 1000, 330, 330],
  [50, 2000, 100, 342],
  [2000, 50, 330, 122],
  [240, 180, 240, 180],
  [50, 100, 100, 200],
])('shows a picture of %i by %i as %i by %i', (height, width, shownHeight, shownWidth) => {
  expect(getUpdatedHeightAndWidth(height, width)).toEqual({ height: shownHeight, width: shownWidth });
});

it.each([
  ['https://app.localhost:8080/a?b#c', true],
  ['//user:pw@bücher.example', true],
  ['ftp://8.8.8.8', true],
  ['example.com', false],
  ['http://localhost', false],
  ['http://192.168.1.10', false],
  ['http://172.31.0.1/', false],
  ['http://example.com:8', false],
  ['javascript://example.com/%0aalert(1)', false],
])('takes %s for an address: %s', (text, isValid) => expect(isValidUrl(text)).toBe(isValid));

it.each([
  ['Jose\u0301 Mu\u0308ller', 'é MULL'],
  ['Anne O’Neill', "o'neill"],
  ["Anne O'Neill", 'oneill'],
  ['Großmann', 'GROSSM'],
  ['Søren Łukasz Þór Ægir', 'soren lukasz thor aeg'],
  ['Νίκος', 'ΝΙΚΟΣ'],
  ['أحمد مُحَمَّد', 'احمد محمد'],
  ['がき', 'がき'],
])('finds "%s" by "%s"', (name, searched) => expect(holdsText(name, searched)).toBe(true));

it('finds first whose word it is, then what a word begins with, and its section', () => {
  const names = ['Helena Ito', "Bo O'Lenahan", 'Anna-Lena Ode', 'Lena Costa'];
  const search = (searched: string, sectionOf?: (name: string) => unknown) => found(names, searched, (name) => [name], sectionOf);
  expect(search('lena')).toEqual(['Anna-Lena Ode', 'Lena Costa', "Bo O'Lenahan", 'Helena Ito']);
  expect(search('lena', (name) => name > 'C')).toEqual(['Anna-Lena Ode', "Bo O'Lenahan", 'Lena Costa', 'Helena Ito']);
  expect(search('LENA C')).toEqual(['Lena Costa']);
  for (const searched of ['cos lena', 'Costa, Lena']) expect(search(searched)).toEqual(['Lena Costa']);
  for (const searched of ['olenahan bo', "o'"]) expect(search(searched)[0]).toBe("Bo O'Lenahan");
  expect(search('-')).toEqual([]);
  expect(search('')).toEqual(names);
});

it('tells apart what other scripts write with marks', () =>
  expect([holdsText('がき', 'かき'), holdsText('ปี', 'ปา'), holdsText(null, 'a')]).toEqual([false, false, false]));

it.each([
  ['youtube.com/watch?v=abcdefghijk&t=1', 'abcdefghijk'],
  ['https://youtu.be/abcdefghijk?si=x', 'abcdefghijk'],
  ['https://www.youtube-nocookie.com/embed/abcdefghijk', 'abcdefghijk'],
  ['https://youtube.com/watch?v=abcdefghijkl', null],
  ['https://example.com/watch?v=abcdefghijk', null],
  ['abcdefghijk', null],
])('finds the video of %s', (text, id) => expect(extractYoutubeVideoId(text)).toBe(id));

it('makes sense of file names, durations and names to sort', () => {
  const types = ['a.tar.pdf', 'A.PDF', 'zip', 'constructor'].map(getMimeTypeForProvidedFile);
  expect(types).toEqual(['application/pdf', undefined, 'application/x-zip-compressed', undefined]);
  expect(makeFilenameCompatible('../a:b?\u0007😀.txt')).toBe('.._a_b__😀.txt');
  const names = ['Aux.pdf', 'auxiliary.pdf', 'x.pdf ', 'trailing dot. .', '..', 'a\u202efdp.exe'].map(makeFilenameCompatible);
  expect(names).toEqual(['Aux_.pdf', 'auxiliary.pdf', 'x.pdf', 'trailing dot', 'download', 'afdp.exe']);
  expect([59, 3600, 90_000, NaN].map(getDurationFromSeconds)).toEqual(['00:59', '01:00:00', '01:00:00', '']);
  expect('\u202eZoë😀\u200b'.replace(removeControlCharactersRegex, '')).toBe('Zoë');
  const people = ['Zoë', '\u202eémile', 'Frida', '😀 Ben'].map((fullName) => ({ fullName }));
  expect(sortedByName(people).map(({ fullName }) => fullName)).toEqual(['😀 Ben', '\u202eémile', 'Frida', 'Zoë']);
});

// Searched from every start to the end, each of these would take minutes.
it.each<[string, () => unknown, unknown]>([
  ['an address', () => isValidUrl(`//${'a@b.cd/'.repeat(140_000)} `), false],
  ['mentions', () => mentionedIds(`${'@['.repeat(500_000)} @[ben]`), ['ben']],
  [
    'a card',
    () => contactInfoParser(`${'FN;\u2028'.repeat(250_000)}\nFN:Ben\nitem1.TEL;type=CELL:+1`),
    { name: 'Ben', phone: '+1' },
  ],
])('reads %s of a million hostile characters at once', (_, read, expected) => expect(read()).toEqual(expected));

it.each([
  ['image/HEIC', Type.image, true],
  ['audio/mpeg', Type.audio, true],
  ['video/mp4', Type.video, true],
  ['application/pdf', Type.file, false],
  ['', Type.file, false],
])('sends a file of type "%s" as %s; kept in the media store: %s', (mimeType, type, isKept) => {
  expect(getFileContentType(mimeType)).toBe(type);
  expect([isMedia(type), isMediaInDb(type)]).toEqual([true, isKept]);
});

it('expects a picture of every link but that to a call room', () => {
  const links = [{ url: 'https://example.com/room/1' }, JSON.stringify({ url: `${environment.videoAppBaseUrl}/room/1?code=2` })];
  expect(links.map((link) => isMediaInDb(Type.webLink, link))).toEqual([true, false]);
});

it('strips a stored row down to the message', () => {
  const bare = { messageId: 'm', msg: 'Hi', threadId: 'root', attachmentKey: 'k' };
  const row = { ...bare, fromLinkId: 'ben', receivers: ['ana'], orderId: '1_1', absoluteFilePath: '/a', nopush: true };
  expect(toRelayJson(row as RelayJson)).toStrictEqual({ ...bare, messageThreadId: 'root' });
});

it('finds each item of a sorted list by halving, and nothing between them', () => {
  const list = [1, 3, 5, 7].map((sequenceId) => ({ sequenceId }));
  const places = (order: SortOrder) =>
    [0, 1, 3, 4, 7, 8].map((value) => binarySearchInDataList(list, value, order, 'sequenceId'));
  expect(places(SortOrder.ascending)).toEqual([-1, 0, 1, -1, 3, -1]);
  list.reverse();
  expect(places(SortOrder.descending)).toEqual([-1, 3, 2, -1, 0, -1]);
});

it('counts a device as unused from the earlier of its last close and its loss of the relay', () => {
  expect(isLastLoginOld()).toBe(false);
  setLastAppCloseTime(Date.now());
  setLastOfflineTime(Date.now() - 27 * 86_400_000);
  expect(isLastLoginOld()).toBe(true);
  setLastOfflineTime(null);
  expect(isLastLoginOld()).toBe(false);
});
