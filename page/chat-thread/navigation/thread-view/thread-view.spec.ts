import { MessageContentType as Type, QuoteType, type RelayJson } from '@core/records';
import { testMessage } from '@db/testing/rows';
import { summarizeRoot } from './root-summary';
import { canPinHead, HERO_SUMMARY_PX, shouldCollapseHero } from './thread-measures';

const saving = (pixels: number) => ({ hero: HERO_SUMMARY_PX + pixels });

it.each([
  ['overflows by one pixel', { content: 1001 }, false, false],
  ['overflows by two', { content: 1002 }, true, true],
  ['would gain 12 px by folding', saving(12), true, false],
  ['would gain 13', saving(13), true, true],
  ['leaves its replies 320 px only when folded', { head: 780 }, false, true],
  ['leaves them less even then', { head: 781 }, false, false],
  ['leaves them less than 28 % of a tall column', { viewport: 2000, head: 1541 }, false, false],
])('a thread that %s', (_, measures, isPinned, folds) => {
  const all = { viewport: 1000, content: 3000, head: 300, ...saving(100), ...measures };
  expect([canPinHead(all), shouldCollapseHero(all)]).toEqual([isPinned, folds]);
});

it.each<[string, Partial<RelayJson>, object]>([
  ['a text', { msg: 'Hello' }, { title: 'Design', text: 'Hello', icon: undefined }],
  ['a titled video', { contentType: Type.video, rootThreadTitle: ' Trip ' }, { title: 'Trip', text: 'Video', hasPlayMark: true }],
  ['a file', { contentType: Type.file, contentJson: '{"name":"plan.pdf"}' }, { title: 'plan.pdf', text: 'File' }],
  [
    'a link to a film',
    { contentType: Type.webLink, contentJson: { url: 'https://youtu.be/abcdefghijk' } },
    { hasPlayMark: true },
  ],
  ['a note whose content is broken', { contentType: Type.note, contentJson: '{' }, { title: 'Note', text: 'Note details' }],
  ['a deleted message', { quoteJson: { quoteType: QuoteType.deleted } }, { text: 'Message was deleted' }],
  ['a message that is not stored here', { from: '', threadTitle: 'Old plan' }, { title: 'Old plan' }],
])('the summary of %s', (_, fields, summary) => {
  expect(summarizeRoot(testMessage(1, fields), 'Design', (text) => text)).toMatchObject(summary);
});
