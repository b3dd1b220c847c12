import { MessageContentType, QuoteType, type RelayJson } from '@core/records';
import { testMessage } from '@db/testing/rows';
import { blockOf, pictureBoxOf } from './content-layout';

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

it('a picture that answers something is shown whole', () => {
  const contentJson = { width: 1600, height: 800 };
  const quoteJson = { quoteType: QuoteType.replied, sourceMessageId: 'm2' };
  const picture = testMessage(1, { contentType: MessageContentType.image, contentJson });
  expect(pictureBoxOf({ ...picture, quoteJson })).toEqual(pictureBoxOf(picture));
});
