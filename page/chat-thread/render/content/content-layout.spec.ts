import type { MessageContentType, RelayJson } from '@core/records';
import { testMessage } from '@db/testing/rows';
import { blockOf } from './content-layout';

it.each<[string, Partial<RelayJson>, string]>([
  ['Hologram', { msg: 'Look!' }, 'notice'],
  ['Error', { msg: '' }, 'notice'],
  ['Error', { msg: 'No key' }, 'text'],
  ['Location', { msg: '' }, 'card'],
  ['WebLink', { msg: '', contentJson: { url: 'https://a.test' } }, 'card'],
  ['WebLink', { msg: 'https://a.test', contentJson: { url: 'https://a.test' } }, 'text'],
])('no bubble is empty: %s with %j shows a %s', (contentType, fields, block) => {
  expect(blockOf(testMessage(1, { ...fields, contentType: contentType as MessageContentType }))).toBe(block);
});
