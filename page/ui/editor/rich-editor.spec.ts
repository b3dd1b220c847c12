import { RichEditor } from './rich-editor';

/** Ben and Cleo are known, and only Cleo can be mentioned. */
function createEditor(): RichEditor {
  const nothing = () => undefined;
  const nameOf = (id: string) => ({ ben: 'Ben', cleo: 'Cleo' })[id];
  const getFeedItems = () => [{ id: 'cleo', name: 'Cleo' }];
  const host = { placeholder: 'Write', getFeedItems, nameOf, onChange: nothing, onFormats: nothing, revealCaret: nothing };
  return new RichEditor(document.body.appendChild(document.createElement('div')), { ...host, onSuggestions: nothing });
}

function paste(html: string, text = ''): void {
  const contents: Record<string, string> = { 'text/html': html, 'text/plain': text };
  const clipboardData = { files: [], getData: (type: string) => contents[type] ?? '' };
  const event = Object.assign(new Event('paste', { bubbles: true, cancelable: true }), { clipboardData });
  document.querySelector('.vm-editor')!.dispatchEvent(event);
}

function press(key: string, options: KeyboardEventInit = {}): void {
  document.querySelector('.vm-editor')!.dispatchEvent(new KeyboardEvent('keydown', { key, ...options }));
}

const pressCode = () => press('c', { ctrlKey: true, altKey: true });
const toggleQuote = (editor: RichEditor) => editor.toggle('blockquote');

afterEach(() => document.body.replaceChildren());

it.each([
  ['paragraphs', '<p>a</p><p>b</p>', '', 'a\n\nb'],
  [
    'what is seen',
    '<p>a<img src=x><script>c</script><i style="display:none">d</i></p><p><a href="https://a.test">b</a></p>',
    '',
    'a\n\nb',
  ],
  ['lines of a word processor', '<p class=MsoNormal>a</p>\n<p class=MsoNormal><b>b</b></p>', 'a\nb', 'a\n**b**'],
  ['empty lines', '<div>a</div><div><br></div><br>\n<div>b<br><br>c <img alt="😀" src="x"></div>', '', 'a\n\n\nb\n\nc 😀'],
  ['cells', '<table>\n<tr><td>Rent</td> <td>3*4*5</td></tr><tr><td>Power<td>45</table>', 'x', 'Rent\t3*4*5\nPower\t45'],
  ['cells that keep blanks', '<table><tr><td>Rent<td style="white-space: pre-wrap">45 €</table>', 'x', 'Rent\t45 €'],
  [
    'cells among text',
    '<b>May</b>:<table><tr><td>S<td><p>5</p><tr><td>M<td>6</table><ol><li>a</ol>',
    'x',
    '**May**:\nS\t5\nM\t6\n1.  a',
  ],
  [
    'raised and lowered signs',
    '<b>1<sup>st</sup></b>: 10<sup>-5</sup> H<sub>2</sub>O<table><tr><td>4<span style="vertical-align: super">2 </span>m',
    'x',
    '**1st**: 10⁻⁵ H₂O\n4² m',
  ],
  ['numbers of items', '<ol start=3><li>a<li value=4>b<li value=9>c<li>d</ol>', 'x', '3.  a\n4.  b\n9.  c\n10.  d'],
  ['ticks', '<ul><li><input type="checkbox" checked> a<li><p><input type="checkbox">b</ul>', 'x', '*   [x] a\n*   [ ] b'],
  [
    'ticks beside their lines',
    '<ul><li><label><input type="checkbox"><span></span></label><div><p>a</p></div></li></ul>',
    'x',
    '*   [ ] a',
  ],
  [
    'words that a page sets apart by style',
    '<div><img alt="Tea"><b>Tea</b><i>2</i><i>12</i><i>.</i><i>50</i></div><u style="display: block">to<u>day</u></u><u style="display: block">212',
    'Tea\nTea\n2\n12\n.\n50\ntoday\n212',
    '**Tea** _2_ _12.50_\ntoday\n212',
  ],
  [
    'signs that stand apart in one place and together in another',
    '<div><b>platform</b><i>=</i></div><div style="white-space: pre">?platform<span>=a</span></div>',
    'platform\n=\n?platform=a',
    '**platform** _=_\n?platform=a',
  ],
  [
    'words that a picture says too, but not in the plain text',
    '<img alt="Green tea 2 12"><b>Green tea</b><i>2</i><i>12</i>',
    'Green tea\n2\n12',
    '**Green tea** _2_ _12_',
  ],
  [
    'lines of code that a page makes by style',
    '<div style="white-space: pre"><span style="display: block">if a</span><span style="display: block">fi</span></div>',
    'if a\nfi',
    'if a\nfi',
  ],
  ['blanks between formats below a block', '<div>a</div><b>b</b> <i>c</i>', 'x', 'a\n**b** _c_'],
  ['empty paragraphs', '<p>a</p><p><br></p><p>b</p><p>c</p>', 'x', 'a\n\nb\n\nc'],
  [
    'the end of a mail',
    '<div>a<br clear="all"><div><br></div>-- <br><div><b>b</b><br>c<br><br><div>d</div></div></div>',
    'x',
    'a\n\n--\n**b**\nc\n\nd',
  ],
  ['a page laid out in cells', '<p>a</p><table><tr><td><h1>b</h1><td><ul><li>c</ul></table>', 'x', 'a\n# b\n*   c'],
  ['a mail in one cell', '<table><tr><td><p>a</p><div style="white-space: pre-wrap"><b>b</b></div></table>', 'x', 'a\n**b**'],
  [
    'lines made by style',
    '<pre><i>js</i><code><b style="display: block;">a</b><b style="display: block;">  b</b></code>',
    'x',
    '```\na\n  b\n```',
  ],
  [
    'code beside its line numbers',
    '<table><tr><td data-line="1"></td><td><b style="white-space: pre;">if a:</b></td></tr><tr><td></td><td style="white-space: pre-wrap">    b()</td></table>',
    'x',
    'if a:\n    b()',
  ],
  [
    'code without its line numbers',
    '<table><tr><td style="white-space: pre;"><b>if</b> a:</td></tr><tr><td style="white-space: pre;">\n</td></tr><tr><td style="white-space: pre;">    b()</td></table>',
    'x',
    'if a:\n\n    b()',
  ],
  [
    'code in one cell',
    '<table><tr><td><div>1</div><div>2</div><td><div style="white-space: pre;"><i>if</i> a:</div><div style="white-space: pre;">    b()</div></table>',
    'x',
    '1\n2\n_if_ a:\n    b()',
  ],
  [
    'paragraphs with and without room below',
    '<p style="margin: 0.5em 0px 1em;">a</p>\n<p style="margin: 0px">b</p><p>c</p>',
    'x',
    'a\n\nb\nc',
  ],
  [
    'lines that a page keeps by its style',
    '<b style="white-space: break-spaces;">a\nb</b><i style="white-space-collapse: preserve;">\nc</i>',
    'x',
    '**a**\n**b**\n_c_',
  ],
  ['an empty line', '<p style="margin-bottom: 0cm">a</p>\n<p style="margin-bottom: 0cm"><br/>\n</p>\n<p>b</p>', 'x', 'a\n\nb'],
  [
    'flags, keycaps and named emoji',
    '<b>a</b><img alt="🇩🇪"><img alt="1️⃣"><img alt=":+1:"><img alt="A map">',
    'x',
    '**a**🇩🇪1️⃣:+1:',
  ],
  ['headlines in a list', '<ul><li><h3>a</h3><p>b</p></li><li><h3>c</h3></li></ul>', 'x', '*   **a**\n    b\n*   **c**'],
  [
    'the cells of another editor',
    '<table data-pm-slice="1 1 []"><tr><td><p>Rent</p></td><td><p>45</p></td></tr></table>',
    'x',
    'Rent\t45',
  ],
  ['lines of code', '<pre><code>a</code>\n<code>  b</code><br><br>c</pre>', 'x', '```\na\n  b\n\nc\n```'],
  ['code of its own', '<pre data-pm-slice="0 0 []"><code>\n  a\n\nb\n</code></pre>', 'x', '```\n\n  a\n\nb\n\n```'],
  [
    'a formula',
    '<p>So <b class="katex"><math><mi>x</mi><annotation>x^2</annotation></math><i>x2</i></b> it is',
    'x',
    'So $x^2$ it is',
  ],
  ['a link alone', '<p><a href="https://a.test/b_(c)">the <b>plan</b></a></p>', 'the plan', '[the plan](https://a.test/b_(c))'],
  ['a link with odd signs', '<a href="https://a.test/b)">a] plan</a>', 'a] plan', 'a] plan https://a.test/b)'],
  ['an address', '<a href="https://a.test/b_c">Its title</a>', 'https://a.test/b_c', 'https://a.test/b_c'],
  [
    'a mention',
    '<div style="white-space: pre-wrap"><div>Ask <span class="mention" data-mentioneduserid="cleo">@Cleo</span></div></div>',
    'x',
    'Ask @[cleo]',
  ],
  [
    'a message with blanks before its link',
    '<div style="white-space: pre-wrap"><div class="vm-text__line">  <a href="https://a.test">https://a.test</a> b</div></div>',
    'x',
    '  https://a.test b',
  ],
  ['a mention of no member', '<p data-pm-slice="0 0 []"><span data-type="mention" data-id="ben">@Cleo</span>', 'x', '@Cleo'],
  ['paths', '', 'C:\\Projekte\\_alt\\x.txt \\*a\\*', 'C:\\\\Projekte\\\\\\_alt\\\\x.txt \\\\\\*a\\\\\\*'],
  [
    'comments',
    '',
    '# install\nnpm i\n# done\n\n/**\n * Does *a*.\n */',
    '\\# install\nnpm i\n\\# done\n\n/**\n * Does _a_.\n */',
  ],
  ['headings', '', '# Install\n\nnow', '# Install\n\nnow'],
  ['dates', '', '3. October\n24.\n25. December', '3.  October\n\n24.\n25. December'],
  ['pointers', '', 'Foo *a;\nusing B = Foo*;', 'Foo \\*a;\nusing B = Foo\\*;'],
  ['code', '', '* { x: 1 }\ndef f(*a):\n    return 2**a_b_c', '* { x: 1 }\ndef f(*a):\n    return 2**a_b_c'],
])('takes %s from the clipboard', (_, html, text, markdown) => {
  const editor = createEditor();
  paste(html, text);
  expect(editor.getMarkdown()).toBe(markdown);
  editor.destroy();
});

it.each([
  ['the bullets of a list', '- a\n- \u2060', '', '- x\n- y', '*   a\n*   x\n*   y'],
  ['the numbers of a list', '1. a\n2. \u2060', '', '1. x\n2. y', '1.  a\n2.  x\n3.  y'],
  ['a line that was copied whole', 'Hi ', '<p data-pm-slice="0 0 []">there</p>', 'there', 'Hi there'],
])('%s join those that they are pasted among', (_, before, html, text, markdown) => {
  const editor = createEditor();
  editor.setMarkdown(before);
  paste(html, text);
  expect(editor.getMarkdown()).toBe(markdown);
  editor.destroy();
});

it.each([
  ['lines one block of code', pressCode, 'Ask @[cleo]\n- a\n- b', '```\nAsk @Cleo\n- a\n- b\n```'],
  ['a list a quote', toggleQuote, '- a\n- b', '>*   a\n>*   b'],
  ['a quote text', toggleQuote, '> a\n> - b', 'a\n*   b'],
])('makes %s when all is selected', (_, format, before, after) => {
  const editor = createEditor();
  editor.setMarkdown(before);
  press('a', { ctrlKey: true });
  format(editor);
  expect(editor.getMarkdown()).toBe(after);
  editor.destroy();
});

it.each(['so _a_', 'so **a**', 'so `a`'])('goes on behind the format in which %j ends', (text) => {
  const editor = createEditor();
  editor.setMarkdown(text);
  editor.focus();
  editor.insertText(' b');
  expect(editor.getMarkdown()).toBe(`${text} b`);
  editor.destroy();
});

it('opens a block of code with Enter where that sends nothing', () => {
  const editor = createEditor();
  editor.setMarkdown('```js');
  press('Enter');
  editor.insertText('a');
  expect(editor.getMarkdown()).toBe('```\na\n```');
  editor.destroy();
});

it.each([
  ['below', '- rope\n- tent', '- rope\n- tent\n- lamp', '*   rope\n*   tent!\n*   lamp'],
  ['above', '- rope\n- tent', '- map\n- rope\n- tent', '*   map\n*   rope\n*   tent!'],
  [
    'above and below',
    '1. rope\n2. tent\n3. lamp',
    'For two\n\n1. rope\n2. tent\n3. lamp\n4. map',
    'For two\n\n1.  rope\n2.  tent\n3.  lamp!\n4.  map',
  ],
  ['the same once more', 'tent\n\ntent', 'tent\n\ntent\n\ntent', 'tent\n\ntent!\n\ntent'],
])('keeps the caret at its word when somebody else writes %s', (_, before, after, written) => {
  const editor = createEditor();
  editor.setMarkdown(before);
  editor.follow(after);
  editor.insertText('!');
  expect(editor.getMarkdown()).toBe(written);
  editor.destroy();
});
