/*
 * Checks which address a card may open, given the link in the message's content and the text the
 * reader sees. The last two rows differ in whether that text shows the private address, and only
 * the shown one opens.
 */
import { testMessage } from '@db/testing/rows';
import { resolvePreviewUrl } from './web-link-preview.component';

test.each([
  ['https://example.org/a', 'Look', 'https://example.org/a'],
  ['//example.org/a', 'Look', 'https://example.org/a'],
  ['example.org', 'example.org', null],
  ['https://example.org:99999/a', 'Look', null],
  ['https://[', 'See https://[', null],
  ['file:///etc/passwd', 'file:///etc/passwd', null],
  ['http://192.168.0.1/reset', 'https://example.org', null],
  ['http://192.168.0.1/wiki', 'See http://192.168.0.1/wiki', 'http://192.168.0.1/wiki'],
])('a card for %s under the text "%s" leads to %s', (url, msg, address) => {
  expect(resolvePreviewUrl(testMessage(1, { msg, contentJson: { url } }))).toBe(address);
});
