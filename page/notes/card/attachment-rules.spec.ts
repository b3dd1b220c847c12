import type { RelayJson } from '@core/records';
import {
  getAttachmentTooltipDescription,
  getAttachmentTooltipTitle,
  splitLabel,
  visibleAttachmentCount,
} from './attachment-rules';

it.each([
  [6, 400, 6],
  [7, 400, 5],
  [2, 100, 2],
  [3, 100, 1],
  [9, 0, 9],
])('of %i attachments in a row of %i pixels, %i get a card', (total, width, visible) => {
  expect(visibleAttachmentCount(total, width)).toBe(visible);
});

it.each([
  ['File', { name: 'Report 2.1.docx', size: 2048 }, ['Report 2.1', '.docx'], 'Report 2.1.docx', '2 KB • .docx'],
  ['Document', { name: 'plan.longextension' }, ['plan.longextension', ''], 'plan.longextension', '.longextension'],
  ['File', {}, ['File', ''], 'File', ''],
  ['Image', { name: 'IMG_1.jpg' }, ['Photo', ''], 'IMG_1.jpg', '.jpg'],
  [
    'WebLink',
    { url: 'https://example.org/a', baseUrl: 'example.org' },
    ['example.org', ''],
    'example.org',
    'https://example.org/a',
  ],
  ['Note', { title: '', details: '**Bring** rope' }, ['Note', ''], 'Note', 'Bring rope'],
])('names an attached %s with %j', (contentType, contentJson, label, title, description) => {
  const attachment = { contentType, contentJson } as RelayJson;
  expect(splitLabel(attachment)).toEqual(label);
  expect(getAttachmentTooltipTitle(attachment)).toBe(title);
  expect(getAttachmentTooltipDescription(attachment)).toBe(description);
});
