import { MessageContentType as Type, type RelayJson } from '@core/records';
import { testMessage } from '@db/testing/rows';
import { resolveAttachmentRailScrollTarget, scrollStateOf, tileOf } from './rail-rules';

const withThumb = { thumbUrls: ['https://files/thumb'] };
const picture = (width?: number, height?: number) => ({ ...withThumb, contentType: Type.image, contentJson: { width, height } });
const file = (name: string) => ({ contentType: Type.file, contentJson: { name, type: 'application/x' } });
const link = (url: string) => ({ ...withThumb, contentType: Type.webLink, contentJson: { url } });

test.each<[string, Partial<RelayJson>, object]>([
  ['a wide picture', picture(1000, 500), { form: 'thumb', displayWidth: 128, showTypeBadge: false }],
  ['a tall picture', picture(100, 1000), { displayWidth: 60 }],
  ['a panorama', picture(4000, 100), { displayWidth: 218.88 }],
  ['a picture without a size', picture(), { displayWidth: 60 }],
  ['a picture without a thumbnail', { ...picture(), thumbUrls: [''] }, { form: 'icon', title: 'Photo' }],
  ['an archive', file('archive.tar.gz'), { form: 'file', title: 'archive.tar.gz', subtitle: 'GZ' }],
  ['a long extension', file('backup.template'), { subtitle: 'application/x' }],
  ['a file with a first page', { ...file('a.pdf'), ...withThumb }, { form: 'thumb', showTypeBadge: true, showPlayBadge: false }],
  ['a video link', link('https://youtu.be/abcdefghijk'), { showPlayBadge: true, showTypeBadge: false }],
  ['another link', link('https://example.org'), { showPlayBadge: false, showTypeBadge: true }],
  ['a text without words', { contentType: Type.text }, { form: 'text', subtitle: 'Message' }],
])('the tile of %s', (_case, fields, tile) => expect(tileOf(testMessage(1, fields), null)).toMatchObject(tile));

test.each([
  [0, 'next', 200, { prev: false, next: true }],
  [47, 'next', 250, { prev: true, next: true }],
  [247, 'prev', 50, { prev: true, next: false }],
  [103, 'prev', 0, { prev: true, next: true }],
] as const)('five tiles of 100 in a strip of 250, from %i to the %s page', (scrollLeft, direction, target, state) => {
  const strip = { scrollLeft, clientWidth: 250, scrollWidth: 500 };
  const tiles = [0, 100, 200, 300, 400].map((start) => ({ start, end: start + 100 }));
  expect([resolveAttachmentRailScrollTarget(strip, tiles, direction), scrollStateOf(strip)]).toEqual([target, state]);
});
