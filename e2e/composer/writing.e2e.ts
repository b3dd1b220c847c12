import { Column } from '../support/column';
import { editorOf, send, write } from '../support/composer';
import { storedRow } from '../support/database';
import { Sidebar } from '../support/sidebar';
import { seeded, shareSignedIn, startSignedIn } from '../support/signed-in';

const shared = shareSignedIn({
  backend: { manner: 'receives' },
  program: { deployment: { featureFlags: { messageInfoModal: true } } },
});
const { allHands, ana, ben, cleo, design, weekend } = seeded;

/** Types the text; what stands in braces is a key. */
async function press(keys: string): Promise<void> {
  for (const [index, piece] of keys.split(/[{}]/).entries()) {
    if (index % 2) await shared.page.keyboard.press(piece);
    else await shared.page.keyboard.type(piece);
  }
}

/** By way of the clipboard, whose contents are given by their type. */
async function paste(column: Column, contents: Record<string, string>): Promise<void> {
  await editorOf(column.root).focus();
  await shared.page.evaluate((texts) => navigator.clipboard.write([new ClipboardItem(texts)]), contents);
  await shared.page.keyboard.press('Control+v');
}

/** Puts the HTML on the clipboard as other programs do, untouched by the browser, and pastes it. */
async function pasteFrom(column: Column, html: string, text = 'Its words'): Promise<void> {
  await shared.page.evaluate(
    (contents) => {
      const give = (event: ClipboardEvent) => {
        for (const [type, content] of Object.entries(contents)) event.clipboardData?.setData(type, content);
        event.preventDefault();
        event.stopImmediatePropagation();
      };
      document.addEventListener('copy', give, { capture: true, once: true });
    },
    { 'text/html': html, 'text/plain': text },
  );
  await editorOf(column.root).focus();
  await press('x{Control+a}{Control+c}{Control+v}');
}

/** What a person means by them is no numbering, no formula and no format. */
const DATES_AND_CODE = String.raw`1. March dentist
17. March concert
21. April

3. Ben
2. Cleo
1. Ana

export PATH=$PATH:${'$'}{JAVA_HOME}/bin
mv "$f" "${'$'}{f%.txt}.md" && kill $$; echo $$
test: $(SRC)
  @for i in $^; do cp $$i $$i.bak; done
foreach ($list as $key => $value) { echo $key, $value; }`;

const FROM_OTHER_PROGRAMS: [program: string, html: string, markdown: string][] = [
  [
    'an answer on a web page',
    `<meta charset='utf-8'><p>Run this:</p><pre><div><span>bash</span><button>Copy code</button></div><div><code><span>cd</span> /tmp
<span>export</span> PATH=$PATH:bin
</code></div></pre><p>See <a href="https://a.test">here</a>.</p>`,
    'Run this:\n```\ncd /tmp\nexport PATH=$PATH:bin\n```\nSee here.',
  ],
  [
    'a code editor',
    `<meta charset='utf-8'><div style="color: #cccccc;font-family: monospace;white-space: pre;"><div><span style="color: #569cd6;">def</span><span> f(*a):</span></div><div><span>    </span><span>return</span><span> a_b_c</span></div><br><div><span>f()</span></div></div>`,
    'def f(*a):\n    return a_b_c\n\nf()',
  ],
  [
    'a development environment',
    `<html><body><pre style="font-family:'Mono',monospace;"><span style="color:#cc7832;">def </span>f():<br>    <span>return </span>1<br></pre></body></html>`,
    '```\ndef f():\n    return 1\n```',
  ],
  [
    'a word processor',
    `<html xmlns:o="urn:o"><body><!--StartFragment--><p class=MsoNormal><b>To do</b><o:p></o:p></p>
<p class=MsoListParagraphCxSpFirst style='text-indent:-18.0pt;mso-list:l0 level1 lfo1'><![if !supportLists]><span style='font-family:Symbol'><span style='mso-list:Ignore'>·<span style='font:7.0pt "Times"'>&nbsp;&nbsp;&nbsp;&nbsp; </span></span></span><![endif]>Bread<o:p></o:p></p>
<p class=MsoListParagraphCxSpMiddle style='margin-left:72.0pt;mso-list:l0 level2 lfo1'><span style='mso-list:Ignore'>o<span>&nbsp;&nbsp; </span></span>dark</p>
<p class=MsoListParagraphCxSpLast style='mso-list:l1 level1 lfo2'><span style='mso-list:Ignore'>3.<span>&nbsp; </span></span>Milk</p>
<table class=MsoTableGrid><tr><td><p class=MsoNormal>Rent</p></td><td><p class=MsoNormal>120</p></td></tr></table><!--EndFragment--></body></html>`,
    '**To do**\n*   Bread\n    *   dark\n\n3.  Milk\n\nRent\t120',
  ],
  [
    'an online document',
    `<meta charset='utf-8'><b style="font-weight:normal;" id="docs"><p dir="ltr" style="line-height:1.38;margin-top:0pt;margin-bottom:0pt;"><span style="font-weight:700;white-space:pre-wrap;">Trip</span></p><p dir="ltr" style="margin-top:0pt;margin-bottom:0pt;"><span>Friday</span></p><ul><li dir="ltr" style="white-space:pre;"><p dir="ltr"><span>tent</span></p></li><ul><li><p><span>pegs</span></p></li></ul></ul></b>`,
    '**Trip**\nFriday\n*   tent\n    *   pegs',
  ],
  ['a link', `<meta charset='utf-8'><a href="https://a.test/plan">the plan</a>`, '[the plan](https://a.test/plan)'],
];

const PATHS_AND_CODE = String.raw`C:\Projekte\_alt\x.txt
\\server\share\_Projekte\2026
..\..\src\main.ts
^\d+\.\d+\s*\[x\]$
SELECT *, count(*) FROM orders
const _a = 1, b_ = 2`;

/** The same ones at each call, each line a paragraph. */
function wordsAmongSigns(lineCount: number, wordCount: number): string {
  let seed = 20_261;
  const oneOf = (choices: string[]) => choices[(seed = (seed * 48_271) % 2_147_483_647) % choices.length];
  const sign = () => oneOf(['', '', ...String.raw`* ** _ __ ~~ \ \\ [ ]( ) ! | < > # - + = $ . " /`.split(' '), '`']);
  const word = () => sign() + oneOf(['a', 'Ort', '42', '🎉']) + sign();
  const line = () => `${oneOf(['so', 'so', '3.', '17.'])} ${Array.from({ length: wordCount }, word).join(' ')}`;
  return Array.from({ length: lineCount }, line).join('\n\n');
}

async function lastReceivedBy(person: string) {
  return (await shared.backend.control.received({ person })).at(-1);
}

async function expectSent(markdown: string): Promise<void> {
  await shared.page.keyboard.press('Enter');
  await expect.poll(async () => (await lastReceivedBy(ben))?.msg).toBe(markdown);
}

async function openToWrite(conversationId: string): Promise<Column> {
  const column = await Column.open(shared.page, conversationId);
  await editorOf(column.root).and(shared.page.locator(':focus')).waitFor();
  return column;
}

async function chooseFor(column: Column, text: string, entry: string): Promise<void> {
  await column.row(text).locator('.vm-text').click({ button: 'right' });
  await shared.page.getByRole('menuitem', { name: entry, exact: true }).click();
}

test('keys, buttons and pastes make the Markdown that the peer gets', async () => {
  const column = await openToWrite(design);
  const next = '{Shift+Enter}';
  for (const [keys, markdown] of [
    [`{Enter} {Enter}a${next}${next}b`, ' a\n\nb'],
    ['{Control+b}a{Control+b} **b** *c* 2 * 3 * 4', '**a** **b** _c_ 2 * 3 * 4'],
    [`- a${next}{Tab}b${next}${next}c${next}${next}d`, '*   a\n    *   b\n*   c\n\nd'],
    [` - a${next} - b`, '*   a\n*   b'],
    [`- a${next}{Tab}1. b${next}{Tab}- c`, '*   a\n    1.  b\n        *   c'],
    [`+ a${next}- b${next}+ c`, '+ a\n*   b\n*   + c'],
    [`1. a${next}{Backspace}b`, '1.  a\n\nb'],
    [`1. a${next}c{ArrowUp}${next}${next}{Backspace}${next}b`, '1.  a\n2.  b\n3.  c'],
    [`8. May${next}May${next}May{ArrowUp}{ArrowUp}${next}${next}Ana`, '8.  May\n\nAna\n9.  May\n10.  May'],
    [`1. a${next}c{ArrowUp}${next}${next}2. b`, '1.  a\n2.  b\n3.  c'],
    [`1. a${next}b${next}c{ArrowUp}{Home}{Backspace}{Home}2. `, '1.  a\n2.  b\n3.  c'],
    [`1. a${next}{Tab}b${next}c${next}d{ArrowUp}{Shift+Tab}`, '1.  a\n    1.  b\n2.  c\n    1.  d'],
    [`3. a${next}17. b${next}18. c${next}`, '3.  a\n17.  b\n18.  c'],
    [`01. a${next}007. b${next}2026. c`, '01. a\n007. b\n2026. c'],
    ['{Control+b}a @cle{Enter}b{Control+b} c', `**a @[${cleo}] b** c`],
    [`> a${next}b${next}${next}${next}c`, '>a\n>b\nc'],
    ['> {Backspace}a', 'a'],
    [`> # a${next}b`, '># a\n>b'],
    ['# {Backspace}a', '\\# a'],
    ['# a{Home}{Backspace}', 'a'],
    [`> a${next}> b${next}`, '>a\n>b'],
    [`\`\`\`${next}a :) *b*${next}  c${next}${next}${next}d`, '```\na :) *b*\n  c\n```\nd'],
    [`\`\`\`${next}f(y)`, '```\nf(y)\n```'],
    [`\`\`\`sh${next}a${next}\`\`\`${next}b`, '```\na\n```\nb'],
    [`\`\`\`C++${next}a${next}\`\`\``, '```\na\n```'],
    [`\`\`\`npm i *${next}  b\`\`\`${next}c`, '```\nnpm i *\n  b\n```\nc'],
    ['```npm i``` in `~/a`', '`npm i` in `~/a`'],
    [`a:-) \`b :) *c* d\` (;_:) <3${next}:D${next}`, 'a🙂 `b :) *c* d` (;_:) ❤️\n😀'],
    ['_my_var = 2*x*y; SELECT *, count(*) *now* `a`s', '_my_var = 2*x*y; SELECT *, count(*) _now_ `a`s'],
    ['/* a */ b /* c */ *.* it`s 5 o`clock', '/* a */ b /* c */ *.* it`s 5 o`clock'],
    ['one{Shift+Enter}two x{Control+Backspace}{Control+Home}{Control+ArrowRight}!{Control+End}?', 'one!\ntwo ?'],
    ['@cle{Enter}{Backspace}{Backspace}@{ArrowDown}{ArrowUp}{Tab}hi', `@[${ben}] hi`],
  ]) {
    await press(keys);
    await expectSent(markdown);
  }
  expect((await lastReceivedBy(ben))?.target).toEqual([ben]);

  await press('@b{Escape}');
  await expectSent('@b');
  await press('(@ben o{Enter}{Backspace}) ana/@cleo m{Enter}你好@ben{Enter}me@ben https://a.test/@ben');
  await expectSent(`(@[${ben}]) ana/@[${cleo}] 你好@[${ben}] me@ben https://a.test/@ben`);

  await chooseFor(column, '@Ben Ode hi', 'Copy');
  await press('{Control+v}');
  await expectSent(`@[${ben}] hi`);

  const linkButton = column.root.getByRole('button', { name: 'Link', exact: true });
  await press('see the plan{Shift+Control+ArrowLeft}');
  await linkButton.click();
  await press('plan{Enter}{Control+a}a.test/plan{Enter} now{Control+ArrowLeft}{ArrowLeft}{ArrowLeft}');
  await linkButton.and(shared.page.locator('[aria-pressed="true"]')).press('Enter');
  await expect.poll(() => shared.page.getByLabel('Address').inputValue()).toBe('https://a.test/plan');
  await press('{Escape}{Control+End} or ');
  await linkButton.click();
  await press('https://a.test/b{Enter}');
  await expectSent('see the [plan](https://a.test/plan) now or https://a.test/b');
  await press('**all** of [it]');
  for (const address of ['a.test', 'b.test']) {
    await press('{Control+a}');
    await linkButton.click();
    await press(`{Control+a}${address}{Enter}`);
  }
  await press(' at');
  await linkButton.click();
  await press('c.test');
  await column.root.locator('.vm-editor').click({ force: true });
  await expectSent('[\u2060**\u2060all\u2060**\u2060 of [it]](https://b.test) at https://c.test');
  await column.root.locator('a[href="https://b.test"] strong').getByText('all').waitFor();
  await press('1] that{Control+a}');
  await linkButton.click();
  await press('c.test{Enter}');
  await expectSent('1] that https://c.test');
  await press(`\`\`\`${next}f(x){Control+Shift+ArrowLeft}{Control+Shift+ArrowLeft}`);
  await linkButton.click();
  await press('c.test{Enter}');
  await expectSent('```\nf(x) https://c.test\n```');

  await press('x ');
  await paste(column, { 'text/plain': '**a** | b\n\n<i>c</i>' });
  await expectSent('x **a** | b\n\n<i>c</i>');
  await paste(column, { 'text/html': '<p>a<img src=x><script>c</script></p><p><a href="https://a.test">b</a></p>' });
  await expectSent('a\n\nb');
  for (const [program, html, markdown] of FROM_OTHER_PROGRAMS) {
    await pasteFrom(column, html);
    await shared.page.keyboard.press('Enter');
    await expect.poll(async () => (await lastReceivedBy(ben))?.msg, { message: program }).toBe(markdown);
  }

  const quoteButton = column.root.getByRole('button', { name: 'Quote' });
  await quoteButton.click();
  await quoteButton.and(shared.page.locator('[aria-pressed="true"]')).waitFor();
  await column.root.getByRole('button', { name: 'Emoji' }).click();
  await shared.page.getByRole('combobox', { name: 'Search' }).fill('avocado');
  await shared.page.getByRole('option', { name: /avocado/ }).click();
  await column.root.locator('.vm-editor').getByText('🥑').waitFor();
  await expectSent('>🥑');
  await shared.page.locator('emoji-picker').waitFor({ state: 'detached' });
  expect(await shared.desktop.pageErrors()).toEqual([]);
});

test('each conversation keeps its own draft over quick switches, and what was sent does not come back', async () => {
  const { page } = shared;
  const drafts = [
    { id: cleo, keys: 'for **Cleo** ', shown: 'for Cleo ' },
    { id: weekend, keys: 'ask @ben{Enter}first', shown: 'ask @Ben Ode first' },
    { id: ben, keys: 'gone{Enter}', shown: '' },
  ];
  for (const { id, keys } of drafts) {
    await page.locator(`[id="convo_${id}"]`).first().click();
    await editorOf(new Column(page, id).root).and(page.locator(':focus')).waitFor();
    await press(keys);
  }
  for (const { id, shown } of drafts) {
    const column = await openToWrite(id);
    await press('{Control+z}!');
    expect(await editorOf(column.root).textContent()).toMatch(new RegExp(`^${shown}!$`));
  }

  await openToWrite(weekend);
  await expectSent(`ask @[${ben}] first!`);
});

test('an edit waits over a switch with the draft behind it, unless its message is deleted meanwhile', async () => {
  const column = await openToWrite(design);
  const shown = () => editorOf(column.root).textContent();
  const leaveEditing = async (text: string, whileAway?: () => Promise<unknown>) => {
    await chooseFor(column, text, 'Edit');
    await press(' now');
    await openToWrite(cleo);
    await whileAway?.();
    await openToWrite(design);
  };
  await press('Soon{Enter}A draft');
  await leaveEditing('Soon');
  await column.root.getByText('Edit Message').waitFor();
  await expectSent('Soon now');
  expect(await shown()).toBe('A draft');
  await column.row('Soon').waitFor({ state: 'detached' });

  const { messageId } = (await lastReceivedBy(ben))!;
  await leaveEditing('Soon now', async () => {
    await shared.backend.control.delete({ person: ana, messageId });
    await new Sidebar(shared.page).row(design).getByText('Soon now').waitFor({ state: 'detached' });
  });
  await expect.poll(shown).toBe('A draft');

  await press('{Control+a}{Backspace}Tonight');
  await expectSent('Tonight');
  await press('A draft');
  await chooseFor(column, 'Tonight', 'Edit');
  await press(' at');
  await shared.backend.control.delete({ person: ana, messageId: (await lastReceivedBy(ben))!.messageId });
  await expect.poll(shown).toBe('A draft');
  await press(' nine{Enter}');
  expect(await shown()).toBe('A draft');
  await editorOf(column.root).click();
  await press('{Control+a}{Backspace}');
});

test('"Message info" follows the receipts, and a closed menu or dialog gives the keyboard back to the editor', async () => {
  const { page, backend } = shared;
  const column = await openToWrite(design);
  const lines = async () => (await page.locator('app-message-info-modal').locator('h3, .name, p').allTextContents()).join(', ');
  await press('Who is in?{Enter}');
  await column.row('Who is in?').locator('.vm-text').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Copy', exact: true }).press('Escape');
  await editorOf(column.root).and(page.locator(':focus')).waitFor();

  await chooseFor(column, 'Who is in?', 'Message info');
  await expect.poll(() => page.locator('app-person-row').count()).toBe(2);
  await backend.control.read({ person: cleo, conversation: design });
  await expect.poll(lines).toBe('READ BY, Cleo Marsh, 1\u00a0remaining, DELIVERED TO, Ben Ode');
  await backend.control.read({ person: ben, conversation: design });
  await expect.poll(lines).toBe('READ BY, Cleo Marsh, Ben Ode');
  await page.keyboard.press('Escape');
  await editorOf(column.root).and(page.locator(':focus')).waitFor();
});

test("a row's menu closes when the chat is muted elsewhere", async () => {
  const { page, backend } = shared;
  const sidebar = new Sidebar(page);
  const entry = page.getByRole('menuitem', { name: 'Hide chat', exact: true });
  await sidebar.row(weekend).click({ button: 'right' });
  await entry.waitFor();
  await backend.control.request({
    person: ana,
    method: 'POST',
    path: `/v2/userpref/group/${weekend}`,
    body: { prefs: { muted: true } },
  });
  await entry.waitFor({ state: 'detached' });
});

test('formatted and hostile text looks the same on both sides', async () => {
  const bens = await startSignedIn({ backend: shared.backend, person: ben });
  const [ours, theirs] = await Promise.all([openToWrite(ben), Column.open(bens.page, ana)]);
  await press('{Control+a}{Backspace}');
  await write(ours.root, '**Bold**\n\n\n- outer\n');
  await press('{Tab}');
  await send(ours.root, 'inner\n\n\n> quoted\n\n\n```\n2 * 3 :) <b>\n\n\n<img src=x onerror=alert(1)> https://a.test/b');

  const html = [
    '<div><strong>Bold</strong></div><div><br></div><div><br></div>',
    '<ul><li><div>outer</div><ul><li><div>inner</div></li></ul></li></ul>',
    '<blockquote><div>quoted</div></blockquote>',
    '<pre><code>2 * 3 :) &lt;b&gt;</code></pre>',
    '<div>&lt;img src=x onerror=alert(1)&gt; <a href="https://a.test/b">https://a.test/b</a></div>',
  ].join('');
  for (const { root } of [ours, theirs]) {
    const shown = await root.locator('.vm-bubble .vm-text', { hasText: 'Bold' }).innerHTML();
    expect(shown.replace(/ (class|target)="[^"]*"/g, '')).toBe(html);
  }

  const linesIn = (element: Element) =>
    [...element.querySelectorAll('.vm-editor p, .vm-text__line')].map((line) => {
      const item = line.closest('li');
      const number = item && (item.parentElement as HTMLOListElement).start + [...item.parentElement!.children].indexOf(item);
      const text = line.cloneNode(true) as Element;
      for (const formula of text.querySelectorAll('.formula[aria-label]'))
        formula.textContent = formula.getAttribute('aria-label');
      return (number ? `${number}. ` : '') + text.textContent;
    });
  const lastLines = (column: Column) => column.rows.last().locator('.vm-text').first().evaluate(linesIn);
  const cells = '<table><tr><td>Rent</td><td>120</td></tr><tr><td>Power</td><td>45</td></tr></table>';
  for (const begin of [
    () => press('5*5=25, 6*6=36 ~5~ a**b**c ¯\\_(ツ)_/¯ g(y) C:/'),
    () => press('copy it to D:/'),
    () => paste(ours, { 'text/html': cells, 'text/plain': 'Rent\t120\nPower\t45' }),
    () => paste(ours, { 'text/plain': 'def f(*a):\n    return 2**a_b_c' }),
    () => paste(ours, { 'text/html': '<p class=MsoNormal>a</p>\n<p class=MsoNormal>b</p>' }),
    () => paste(ours, { 'text/plain': PATHS_AND_CODE }),
    () => write(ours.root, DATES_AND_CODE),
    () => paste(ours, { 'text/plain': DATES_AND_CODE }),
    () => paste(ours, { 'text/plain': 'Name | Price\n---|---\nBread | 3 Euro | today only!' }),
    () => paste(ours, { 'text/plain': wordsAmongSigns(40, 6) }),
    () => paste(ours, { 'text/plain': wordsAmongSigns(1, 1500) }),
  ]) {
    await begin();
    const composed = () => ours.root.locator('.vm-composer').evaluate(linesIn);
    const written = await composed();
    expect(written.join('')).not.toBe('');
    await shared.page.keyboard.press('Enter');
    for (const column of [ours, theirs]) await expect.poll(() => lastLines(column)).toEqual(written);

    const choose = async (entry: string) => {
      await ours.rows
        .last()
        .locator('.vm-text__line')
        .first()
        .click({ button: 'right', position: { x: 3, y: 3 } });
      await shared.page.getByRole('menuitem', { name: entry, exact: true }).click();
    };
    await choose('Copy');
    await expect.poll(() => shared.page.evaluate(() => navigator.clipboard.readText())).toBe(written.join('\n'));
    await press('{Control+v}');
    await expect.poll(composed, { message: 'copied and pasted' }).toEqual(written);
    await press('{Control+a}{Backspace}');
    await choose('Edit');
    await expect.poll(composed, { message: 'under edit' }).toEqual(written);
    await press('{Enter}');
    await expect.poll(composed, { message: 'after an edit without a change' }).toEqual(['']);
  }

  await shared.backend.control.write({ from: ben, to: ana, text: DATES_AND_CODE });
  for (const column of [ours, theirs]) {
    await expect.poll(async () => (await lastLines(column)).filter(Boolean)).toEqual(DATES_AND_CODE.split(/\n+/));
    expect(await column.rows.last().locator('.formula').count()).toBe(0);
    expect(await column.root.getByText('Edited').count()).toBe(0);
  }

  const text = theirs.root.locator('.vm-text', { hasText: 'Bold' });
  const selectAll = (element: Element) => (getSelection()?.selectAllChildren(element), String(getSelection()));
  expect(await text.evaluate(selectAll), 'as it is copied').toMatch(/^Bold\n\n\nouter\ninner\nquoted\n/);
  await text.locator('ul').first().evaluate(selectAll);
  await bens.page.keyboard.press('Control+c');
  await expect.poll(() => bens.page.evaluate(() => navigator.clipboard.readText())).toBe('- outer\n  - inner');

  await theirs.root.getByRole('link', { name: 'https://a.test/b' }).click();
  await bens.desktop.opened(/^https:\/\/a\.test\/b$/);
  expect([await shared.desktop.pageErrors(), await bens.desktop.pageErrors()]).toEqual([[], []]);
});

test('what was begun is hidden while one may not write, and comes back', async () => {
  const column = await openToWrite(cleo);
  await press('{Control+a}{Backspace}beg');
  const body = { prefs: { blocked: true } };
  await shared.backend.control.request({ person: ana, method: 'POST', path: `/v2/userpref/user/${cleo}`, body });
  await column.root.getByText('You can’t send messages to +12025550103.').waitFor();
  expect(await editorOf(column.root).isVisible()).toBe(false);

  await column.root.getByRole('button', { name: 'Unblock' }).click();
  await editorOf(column.root).and(shared.page.locator(':focus')).waitFor();
  await press('un{Enter}');
  await expect.poll(async () => (await lastReceivedBy(cleo))?.msg).toBe('begun');

  const group = await openToWrite(allHands);
  await press('begun too');
  for (const [preset, isVisible] of [
    ['restricted', false],
    ['', true],
  ] as const) {
    const access = { access_preset: preset };
    await shared.backend.control.request({ person: cleo, method: 'PUT', path: `/v2/group/${allHands}`, body: access });
    await expect.poll(() => editorOf(group.root).isVisible()).toBe(isVisible);
  }
  await expect.poll(() => editorOf(group.root).textContent()).toBe('begun too');
  await press('{Control+a}{Backspace}');
});

test('a kill in the middle of a sentence costs none of what was begun', async () => {
  const { desktop, backend } = await startSignedIn({ backend: { manner: 'receives' } });
  const open = async (id: string) => {
    const column = await Column.open(desktop.page, id);
    await editorOf(column.root).and(desktop.page.locator(':focus')).waitFor();
    return column;
  };
  const [{ messageId }] = await backend.control.write({ from: ben, to: ana, text: 'Which terminal?' });
  const question = (await open(ben)).row('Which terminal?');
  await question.locator('.vm-text').hover();
  await question.getByRole('button', { name: 'Reply', exact: true }).click();
  await desktop.page.keyboard.type('yes, that');
  const group = await open(design);
  await send(group.root, 'At noon');
  await group.row('At noon').locator('.vm-text').click({ button: 'right' });
  await desktop.page.getByRole('menuitem', { name: 'Edit', exact: true }).click();
  await desktop.page.keyboard.type(' or');
  await open(cleo);
  await desktop.page.keyboard.type('**Good** to see', { delay: 120 });
  await expect.poll(() => storedRow(desktop.page, 'drafts', cleo)).toMatchObject({ msg: '**Good** to see' });

  await desktop.kill();
  await desktop.start();
  for (const [id, text, banner] of [
    [cleo, 'Good to see', ''],
    [design, 'At noon or', 'Edit Message'],
    [ben, 'yes, that', 'Replying to Ben Ode'],
  ]) {
    const { root } = await open(id);
    await expect.poll(() => editorOf(root).textContent()).toBe(text);
    if (banner) await root.getByText(banner).waitFor();
  }
  await desktop.page.keyboard.type(' one');
  await desktop.page.keyboard.press('Enter');
  const last = async () => (await backend.control.received({ person: ben })).at(-1);
  await expect.poll(async () => (await last())?.msg).toBe('yes, that one');
  expect(JSON.stringify((await last())?.quoteJson)).toContain(messageId);
});

test('a stranger of whom the phone has nothing older can be blocked', async () => {
  await shared.backend.control.write({ from: seeded.dov, to: ana, text: 'Hello, we have not met' });
  const column = await Column.open(shared.page, seeded.dov);
  await column.fetchFromPhone();
  const block = column.root.getByRole('button', { name: 'Block', exact: true });
  await shared.backend.control.switch('status', 500, { match: '/v2/userpref/', times: 1 });
  await Promise.all([shared.page.getByText('Could not block this contact').waitFor(), block.click()]);
  await block.click();
  await column.root.locator('app-composer-notices:focus').getByText('Contact blocked').waitFor();
});
