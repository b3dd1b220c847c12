import type { RelayJson } from '../records';
import { messageIconOf, messageNameOf } from './message-kinds';
import { resolveMessagePreviewLabel } from './message-preview';
import { resolveThreadTypeFallbackLabel } from './thread-texts';

it.each<[string, unknown, string, string]>([
  ['', '', '', 'Message'],
  ['file', '{"name":"plan.pdf","size":"1572864"}', '📄 plan.pdf', 'plan.pdf'],
  ['File', { name: { toString: null } }, '📄 File', 'File'],
  ['Contact', { name: 'Ben Ode.vcf' }, '👤 Ben Ode', 'Ben Ode'],
  ['Image', 'not JSON', '📷 Photo', 'Photo'],
  ['Giphy', { name: 'lake.gif' }, '🔮 GIF', 'GIF'],
  ['Call', { hasVideo: true, quovanRoomId: 'room' }, 'VR Call', 'VR Call'],
  ['WebLink', { url: 'https://a.test' }, '🔗 https://a.test', 'https://a.test'],
  ['Note', { title: 'Buy rope', noteType: 'Task', taskStatus: 1 }, 'Buy rope', 'Buy rope'],
  ['Location', {}, 'Location', 'Location'],
  ['Error', {}, 'Unsupported feature', 'Unsupported feature'],
  ['Hologram', {}, 'Unsupported feature', 'Unsupported feature'],
])('calls a message of kind %j with the content %j by one name', (contentType, contentJson, withEmoji, label) => {
  const message = { contentType, contentJson } as RelayJson;
  expect([resolveThreadTypeFallbackLabel(message), resolveMessagePreviewLabel(message)]).toEqual([withEmoji, label]);
  expect([!!messageNameOf(message), !!messageIconOf(message)]).toEqual(Array(2).fill(contentType !== ''));
});
