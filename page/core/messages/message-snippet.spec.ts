import type { RelayJson } from '../records';
import { getDragForwardPreviewSnippet } from './message-snippet';

test.each<[string, Partial<RelayJson>, string | null]>([
  ['Markdown over several lines', { msg: 'A **bold**\n\tword' }, 'A bold word'],
  ['numbered lines', { msg: '3. May\n4. June\n17. June' }, '3. May 4. June 17. June'],
  ['a formula and prices', { msg: '$$x^2$$ for $5 or $HOME' }, 'x^2 for $5 or $HOME'],
  ['markup', { msg: 'A <b>bold</b> word<img src=x onerror=alert(1)>' }, 'A bold word'],
  ['a mention in Arabic', { msg: 'سؤال @[ben]؟' }, 'سؤال \u2068@Ben\u2069؟'],
  ['a mention', { msg: 'Ask @[ben] or @[cleo' }, 'Ask @Ben or @[cleo'],
  ['a blank text with a title', { msg: '  ', contentJson: '{"title":"Plan"}' }, 'Plan'],
  ['120 characters', { msg: 'a'.repeat(120) }, 'a'.repeat(120)],
  ['121 characters', { msg: 'a'.repeat(121) }, `${'a'.repeat(117)}...`],
  ['no words', { msg: '' }, null],
])('the snippet of %s', (_name, message, snippet) => {
  expect(getDragForwardPreviewSnippet(message as RelayJson, { getMentionName: () => 'Ben' })).toBe(snippet);
});
