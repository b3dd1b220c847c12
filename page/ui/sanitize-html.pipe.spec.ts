import { cleanPreview } from './sanitize-html.pipe';

it.each([
  ['plain &amp; simple', 'plain &amp; simple'],
  ['<span dir="auto"><b>Ann</b></span>', '<span dir="auto"><b>Ann</b></span>'],
  ['a<script>alert(1)</script><iframe src="x"></iframe>', 'a'],
  ['<img src="x" onerror="alert(1)">', '<img src="x">'],
  ['<a href="javascript:alert(1)">a</a>', '<a>a</a>'],
  ['<span class="vm-backdrop" style="position:fixed">a</span>', '<span>a</span>'],
  ['<span class="vm-icon" data-icon="constructor"></span>a', 'a'],
])('cleans %s', (markup, cleaned) => {
  expect(cleanPreview(markup)).toBe(cleaned);
});

it('draws a named icon in its colour', () => {
  const cleaned = cleanPreview('<span class="vm-icon" data-icon="call" style="color:red;position:fixed"></span>Missed call');
  expect(cleaned).toMatch(/style="color: red;".*<svg.*Missed call$/);
});
