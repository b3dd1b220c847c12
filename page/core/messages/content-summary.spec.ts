import type { RelayJson } from '../records';
import { summarizeContent } from './content-summary';

it.each<[string, unknown, string | null]>([
  ['', '', null],
  ['file', '{"name":"plan.pdf","size":"1572864","duration":0}', 'plan.pdf / File · 1.5 MB'],
  ['File', { name: { toString: null }, size: 'big' }, 'File / '],
  ['Voice', { name: 'rec_1.m4a', duration: 65 }, 'Voice / 01:05'],
  ['Image', 'not JSON', 'Photo / '],
  ['Call', { hasVideo: true, quovanRoomId: 'room' }, 'VR Call / '],
  ['WebLink', { url: 'https://a.test' }, null],
  ['Note', { title: 'Buy rope', noteType: 'Task', taskStatus: 1 }, 'Buy rope / Task · Done'],
  ['Hologram', {}, 'Unsupported feature, please update your Velmora app. / '],
])('names a message of kind %j with the content %j', (contentType, contentJson, expected) => {
  const summary = summarizeContent({ contentType, contentJson } as RelayJson);
  expect(summary && `${summary.title} / ${summary.detail ?? ''}`).toBe(expected);
});
