import { toEditorHtml } from './editor-html';
import { typesetFormulas } from './formulas';
import { escapeHtml } from './html-writer';
import { getFirstLinkFromMsg, isEmail } from './links';
import { clipboardContents } from './message-clipboard';
import { toMessageHtml } from './message-html';
import { readersBy } from './message-syntax';
import { patternsOf, type Rule, RULES } from './rules';
import { cleanMessageHtml } from './safe-html.pipe';
import { toMarkdown } from './to-markdown';

/** Takes seconds by itself, and many times as long on a busy machine. */
const MANY_TEXTS = { timeout: 120_000 };
const NAMES = new Map([
  ['ben', 'Ben Ode'],
  ['eve', '"><img src=x onerror=alert(1)> **Eve**'],
]);
const nameOf = (id: string) => NAMES.get(id);

function shown(markdown: string): HTMLElement {
  const element = document.createElement('div');
  element.innerHTML = cleanMessageHtml(toMessageHtml(markdown, nameOf));
  return element;
}

/** A line for each block, as a person sees it. */
function textOf(html: string): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  return [...body.children].map((line) => line.textContent).join('\n');
}

const normal = (html: string) => new DOMParser().parseFromString(html, 'text/html').body.innerHTML;

const shortHtml = (markdown: string) => shown(markdown).innerHTML.replace(/ (class|target|data-mention\w*)="[^"]*"/g, '');

describe('each rule has a text that needs it', () => {
  interface Piece {
    type: string;
    raw: string;
    text?: string;
    tokens?: Piece[];
    items?: Piece[];
  }
  const outline = (pieces: Piece[]): string =>
    pieces
      .map(({ type, raw, text = raw, tokens, items = tokens }) =>
        type === 'text' && !items ? raw : `<${type}>${items ? outline(items) : text}</>`,
      )
      .join('');
  const readings = (text: string, rules: Parameters<typeof patternsOf>[0]) => {
    const patterns = patternsOf(rules);
    const read = Object.values(readersBy(patterns)).map((reader) => outline(reader.lexer(text)));
    return [...read, text.match(patterns.phoneNumber)];
  };
  const rows = Object.entries(RULES).flatMap(([name, rules]) =>
    rules.map((rule: Rule) => ({ name, text: rule[1], html: rule[2], others: rules.filter((other) => other !== rule) })),
  );

  it.each(rows)('$name: $text', ({ name, text, html, others }) => {
    if (html) expect(shortHtml(text)).toBe(html);
    else {
      expect(textOf(toMessageHtml(text, nameOf))).toBe(text);
      expect(toMarkdown(toEditorHtml(text, nameOf)), 'after an edit').toBe(text);
    }
    expect(readings(text, { ...RULES, [name]: others }), 'without the rule').not.toEqual(readings(text, RULES));
  });
});

describe('a message as it is read', () => {
  it.each([
    ['_a_: x = 5, (*b <3*), *c*', '<div><em>a</em>: x = 5, (<em>b &lt;3</em>), <em>c</em></div>'],
    ['**a** _b_ ~~c~~ `d`', '<div><strong>a</strong> <em>b</em> <s>c</s> <code>d</code></div>'],
    ['**!!! a !!!** *...b*', '<div><strong>!!! a !!!</strong> <em>...b</em></div>'],
    ['これは**重要**です', '<div>これは<strong>重要</strong>です</div>'],
    ['so **a\nb** c', '<div>so <strong>a<br>b</strong> c</div>'],
    ['a\nb\n\n\nc', '<div>a</div><div>b</div><div><br></div><div><br></div><div>c</div>'],
    ['>a\n>\n>b\nc', '<blockquote><div>a</div><div><br></div><div>b</div></blockquote><div>c</div>'],
    [
      '> a\n>> b\n>>> c',
      '<blockquote><div>a</div><blockquote><div>b</div><blockquote><div>c</div></blockquote></blockquote></blockquote>',
    ],
    ['*   a\n    *   b\n\nc', '<ul><li><div>a</div><ul><li><div>b</div></li></ul></li></ul><div>c</div>'],
    ['1. a\n    * b', '<ol><li><div>a</div><ul><li><div>b</div></li></ul></li></ol>'],
    ['3.  a', '<ol start="3"><li><div>a</div></li></ol>'],
    [
      '3. a\n17. b\n18. c',
      '<ol start="3"><li><div>a</div></li></ol><ol start="17"><li><div>b</div></li><li><div>c</div></li></ol>',
    ],
    ['1. a\nso\n2. b', '<ol><li><div>a</div></li></ol><div>so</div><ol start="2"><li><div>b</div></li></ol>'],
    ['1. a\n1. b\n1. c', '<ol><li><div>a</div></li></ol><ol><li><div>b</div></li></ol><ol><li><div>c</div></li></ol>'],
    ['- a\nb', '<ul><li><div>a</div></li></ul><div>b</div>'],
    ['a:\n  * b\n  * c', '<div>a:</div><ul><li><div>b</div></li><li><div>c</div></li></ul>'],
    ['- a\n\n\n- b', '<ul><li><div>a</div></li></ul><div><br></div><ul><li><div>b</div></li></ul>'],
    [
      '- 3. May\n- # of guests\n1. - a\n2. > 5 km',
      '<ul><li><div>3. May</div></li><li><div># of guests</div></li></ul><ol><li><div>- a</div></li><li><div>&gt; 5 km</div></li></ol>',
    ],
    ['- [x] done', '<ul><li><div>[x] done</div></li></ul>'],
    ['# a\n\nb', '<h1>a</h1><div><br></div><div>b</div>'],
    ['a\n---\nb', '<div>a</div><div>---</div><div>b</div>'],
    ['*', '<div>*</div>'],
    ['a\n  b\n\n    c*d', '<div>a</div><div>  b</div><div><br></div><div>    c*d</div>'],
    ['a\n+\n##', '<div>a</div><div>+</div><div>##</div>'],
    ['[ref]: somewhere', '<div>[ref]: somewhere</div>'],
    ['a|b\n-|-\n1|2', '<table><thead><tr><th>a</th><th>b</th></tr></thead><tbody><tr><td>1</td><td>2</td></tr></tbody></table>'],
    ['see www.a.test/x_y_.', '<div>see <a href="https://www.a.test/x_y_">www.a.test/x_y_</a>.</div>'],
    ['„https://a.test/b_(c)“', '<div>„<a href="https://a.test/b_(c)">https://a.test/b_(c)</a>“</div>'],
    [
      '[a](a.test) https://hotel:8080',
      '<div><a href="https://a.test" title="https://a.test">a</a> <a href="https://hotel:8080">https://hotel:8080</a></div>',
    ],
    ['`get https://a.test?b&c`', '<div><code>get <a href="https://a.test?b&amp;c">https://a.test?b&amp;c</a></code></div>'],
    ['ben@a.test, see [2](p.5)', '<div>ben@a.test, see [2](p.5)</div>'],
    ['call +1-202-555-0101 in 2026', '<div>call <span>+1-202-555-0101</span> in 2026</div>'],
    ['```\n2025550101 @[ben]\n\n  *a*\n```', '<pre><code>2025550101 @[ben]\n\n  *a*</code></pre>'],
    ['@[ben], `@[ben]` @[nobody] @[', '<div><span>@Ben Ode</span>, <code>@[ben]</code> @[nobody] @[</div>'],
    ['5$ or 6$, $5 and $10, $a*b*c$', '<div>5$ or 6$, $5 and $10, <span>$a*b*c$</span></div>'],
  ])('%j', (markdown, html) => {
    expect(shortHtml(markdown)).toBe(html);
  });

  it.each([
    ['<img src=x onerror=alert(1)>'],
    ['<script>alert(1)</script>'],
    ['<div class="vm-dialog" style="position:fixed">a</div>'],
    ['<code><svg onload=alert(1)></code> <!-- a -->'],
    ['&lt;b&gt; &amp; &#60;b&#62; &nbsp;'],
    ['`<b onclick="a">&amp;</b>`', '<b onclick="a">&amp;</b>'],
    ['```html"><b>\n</code></pre><img src=x>\n```', '</code></pre><img src=x>'],
    ['[a](javascript:alert(1))'],
    ['[a](JaVaScRiPt:1) [b](data:text/html,x) [c](file:///etc/passwd) [d](velmora://x)'],
    ['[a](java&#115;cript:alert(1))'],
    ['<javascript:alert(1)>'],
    ['@[eve]', `@${NAMES.get('eve')}`],
    ['@["><img/src=x>]'],
    ['$<img src=x>$'],
  ])('shows %j as harmless text', (markdown, text = markdown) => {
    const element = shown(markdown);
    expect(element.textContent).toBe(text);
    expect(element.querySelector(':not(.vm-text__line, pre, code, .mention, .formula)')).toBeNull();
  });

  it.each([
    '[https://bank.test/a](https://a.test)',
    '[**www\u200b.bank.test**](https://bank.test.a.test)',
    '[ https://b.test](a.test)',
  ])('shows %j as it was written: it leads to another site than it says', (markdown) => {
    const element = shown(`[www.a.test](https://b.a.test) ${markdown}`);
    expect(element.textContent).toBe(`www.a.test ${markdown}`);
    expect(element.querySelectorAll('a').length).toBe(1);
  });

  it('shows a link as it is written, whatever turns the direction in it', () => {
    const element = shown(
      '[\u202eelpmaxe.knab//:sptth](https://a.test) [\u200fשלום](https://\u2067b@a.test) https://c.test/\u202ed',
    );
    expect([...element.querySelectorAll('a')].map(({ textContent, href }) => [textContent, href])).toEqual([
      ['elpmaxe.knab//:sptth', 'https://a.test/'],
      ['שלום', 'https://b@a.test/'],
      ['https://c.test/', 'https://c.test/'],
    ]);
  });

  it('loads no picture, and lets no address break out of its link', () => {
    const element = shown('![](https://a.test/spy.png) [b](https://a.test/"onclick="c)');
    expect([...element.querySelectorAll('.vm-text__line *')].map((link) => [link.nodeName, ...link.getAttributeNames()])).toEqual(
      [
        ['A', 'class', 'href', 'target'],
        ['A', 'class', 'href', 'title', 'target'],
      ],
    );
  });

  it.each([
    ['export PATH=$PATH:${JAVA_HOME}/bin\nmv $f ${f%.txt}.md\ncp $A/$B.\necho $?; exit $?\n[[ $line =~ ^a$ ]]'],
    ['kill $$; echo $$\nrm /tmp/x.$$; mv a /tmp/b.$$\ngrep "$name$" file; grep "^$name$" file'],
    ['$(CC) $(CFLAGS) -o $@ $^\n@for i in a b; do mv $$i $$i.bak; done\nrm -f $@.$$$$'],
    ["foreach ($list as $key => $value) { echo $key, $value; }\nif ($a && !$b) { $x=$y; }\n$a = $b['x'] . $c;"],
    ['location ~ \\.php$ { fastcgi_pass $host; }\nif ($uri ~ ^/a$) {\n^\\d+$|^$\nDO $$\nBEGIN x := 1; END\n$$;'],
    ['Pizza $$, Sushi $$$ ($$-$$)\n$10, and you have 5$.\nPizza $$ or Sushi $$'],
  ])('finds no formula in %j', (text) => {
    expect(shown(text).querySelector('.formula')).toBeNull();
  });

  it('finds formulas beside words, numbers and punctuation of several languages', () => {
    const formulas = [
      '$x$',
      '$-1$',
      "$f'(x)$",
      '$a~b$',
      '$|x|$',
      '$5 + 6 = 11$',
      '$\\text{if } x$',
      '$$a^2$$',
      '$$ \\int_0^1 x $$',
    ];
    const element = shown(`当$x>0$时，(${formulas.slice(0, 4).join('), ')}), „${formulas.slice(4).join('“-')}`);
    expect([...element.querySelectorAll('.formula')].map(({ textContent }) => textContent)).toEqual(['$x>0$', ...formulas]);
  });

  it('offers whole phone numbers to copy, also with blanks in them', () => {
    const numbers = [
      '+49 170 1234567',
      '+1 (202) 555-0101',
      '(202) 555-0102',
      '(030) 123 456',
      '0170 1234567',
      '0171 7654321',
      '12025550102',
    ];
    const element = shown(
      `Call \u202a${numbers.join('\u202c ')}. Not 10 000 000 €, 24 12 2026, 3.1415926 or DE89 3704 0044 0532 0130 00`,
    );
    expect([...element.querySelectorAll('.phone-number')].map(({ textContent }) => textContent)).toEqual(numbers);
  });

  it.each([
    ['5*3*2=30, 6*6=36 and (4+5)*3*2'],
    ['x**2 + y**2, a**b**c, colleagues*students and other*'],
    ['it`s what it`s\nnow=`date`; dir=`dirname $0`'],
    ['¯\\_(ツ)_/¯ (*´▽`*) (*´ω`*) (*^_^*)'],
    ['~5~ degrees'],
    ['~~~ party ~~~\n```'],
    ['f[i](x) [1](2) on[type](event.target)'],
    ['Ben <ben@a.test> <https://a.test>'],
    ['C:\\temp\\\nD:/'],
    ['\\\\server\\share\\new in __init__(self, __name__)'],
    ['del *.* (*_*)\n>_<\n>:(\n>= 5'],
    ['src/**/*.ts and e2e/**/*.ts, /* a */ b /* c */'],
    ['007. Bond\n24. 12. 2026\n+ 1 guest\n1) yes 2) no'],
    ['def f():\n    return 1\n\n\tx  y'],
    ['C:\\Projekte\\_alt, \\\\server\\share\\_alt\\2026, ..\\..\\src and ^\\d+\\.\\d+\\s*\\[x\\]$'],
    ['SELECT *, count(*) FROM orders; const _a = 1, b_ = 2; f(*x*); .*a.*'],
    ['  /**\n   * Does it.\n   */\n* * * * * backup\n- - -\n* { x: 1 }\nmy ($a) = @_;\nprint $_;'],
    ['*innen und Lehrer*innen ^_^ and ^_^ "*" or "*"'],
    ['(>_<) (;_;) (._.) (^_-) (^_-) ♥*♥*♥'],
    ['\\(^o^)/ (;_:) (;_:) (/_\\) (/_\\) :_( :_('],
    ['Name | Price\n---|---\nBread | 3 Euro | today only!'],
    [
      `{"user_id":0,"total":"5*3*2"} by @[ben] `.repeat(200).trim(),
      `{"user_id":0,"total":"5*3*2"} by @Ben Ode `.repeat(200).trim(),
    ],
  ])('leaves %j as a phone sent it, also over an edit', (text, read = text) => {
    expect(textOf(toMessageHtml(text, nameOf))).toBe(read);
    expect(toMarkdown(toEditorHtml(text, nameOf))).toBe(text);
  });

  it.each([['>'], ['*'], ['*   '], ['*a '], ['_*a '], ['['], ['$'], ['`a``'], ['@['], ['www.']])(
    'survives %j thousands of times over',
    (piece) => {
      expect(toMessageHtml(`${piece.repeat(5900 / piece.length)}\n\n`.repeat(3) + 'end', nameOf)).toContain('end');
    },
  );

  it('keeps the lines of a text that is too long for format', () => {
    const lines = Array.from({ length: 9000 }, (_, line) => (line % 7 ? `line ${line}` : ''));
    const written = shown(lines.join('\n')).querySelectorAll('.vm-text__line');
    expect([...written].map(({ textContent }) => textContent.replace(/\n$/, '')).join('\n')).toBe(lines.join('\n'));
  });

  it.each(['Q\n', '12345678 ', '🦆'])('shows %j a hundred thousand times over, in few and short elements', (piece) => {
    const html = toMessageHtml(piece.repeat(100_000), nameOf);
    expect(html.split(piece.trim()).length - 1).toBe(100_000);
    expect(html.split('</').length).toBeLessThan(10_000);
    expect(Math.max(...html.split('</').map((element) => element.length))).toBeLessThan(60_000);
  });

  it.each([
    ['as written', 'a line of it\n'.repeat(1000), 'strong'],
    ['in one endless paragraph', 'word '.repeat(5000), 'strong'],
    ['without format beyond the limit, on both sides', `# 2*3*4${'-'.repeat(1000)}\n`.repeat(50), ''],
  ])('reads a long text %s', (_, filling, format) => {
    const html = `<p><strong>a</strong></p><p>${filling.replaceAll('\n', '</p><p>')}</p>`;
    const { body } = new DOMParser().parseFromString(html, 'text/html');
    const markdown = toMarkdown(html);
    expect(shown(markdown).querySelector('*:not(.vm-text__line)')?.localName ?? '').toBe(format);
    expect(markdown.replaceAll('*', '').replace(/\s+/g, '')).toBe(body.textContent.replaceAll('*', '').replace(/\s+/g, ''));
  });

  it('typesets formulas, and leaves one that is broken or reaches outside without effect', async () => {
    const element = shown('$x^2$ $\\frac{$ $\\href{javascript:a}{b}$ $$\n\\def\\a{\\a\\a}\\a\n$$');
    await typesetFormulas(element);
    const [good, broken, , endless] = element.querySelectorAll('.formula');
    expect(good.querySelector('.katex')).not.toBeNull();
    expect([broken.innerHTML, endless.childElementCount]).toEqual(['$\\frac{$', 0]);
    expect(element.querySelector('a')).toBeNull();
  });
});

describe('safeHtml', () => {
  it('keeps only what a message may hold, whoever made the HTML', () => {
    const html =
      '<p style="top:0" id="a" onclick="b">c<img src=x><style>d</style><a href="javascript:e">f</a><a href="g">h</a></p>';
    expect(cleanMessageHtml(html)).toBe('<p>c<a>f</a><a>h</a></p>');
  });

  it.each([
    ['<strong onclick="a">b</strong>', '<strong>b</strong>'],
    ['<div class="vm-text__line" onclick="a">b</div>', '<div class="vm-text__line">b</div>'],
    ['<em>a</em><script>b</script>', '<em>a</em>'],
    ['<br><<img src=x onerror=a>', '<br>&lt;'],
  ])('does not take %s for plain text', (html, cleaned) => expect(cleanMessageHtml(html)).toBe(cleaned));
});

describe('what the editor holds, as Markdown', () => {
  it.each([
    ['<p></p><ul><li><p> </p></li></ul>', ''],
    ['<p><strong>a </strong>b <em>e</em></p>', '**a** b _e_'],
    ['<p>10&nbsp;km,&nbsp; a</p>', '10 km,  a'],
    ['<p><a href="https://a.test">a</a></p>', 'a'],
    ['<p>- a</p><p>1. b</p><p>&gt; [c] \\ `</p>', '\\- a\n1\\. b\n\\> [c] \\\\ \\`'],
    ['<p>a :) b <code>c :)  \\* d</code></p>', 'a :) b `c :)  \\* d`'],
    ['<ul><li><p>a</p></li></ul><p>b</p>', '*   a\n\nb'],
    ['<ul><li><p></p></li><li><p></p><ul><li><p>a</p></li></ul></li></ul>', '*   \u2060\n*   \u2060\n    *   a'],
    ['<ul><li><p>a<br></p></li><li><p>b</p></li></ul>', '*   a\n*   b'],
    ['<blockquote><p>a<br><br>- b</p></blockquote>', '>a\n>\n>\\- b'],
    ['<blockquote><p>= 5</p><p>:(</p><p>  a</p></blockquote>', '> = 5\n> :(\n>   a'],
    ['<p><span class="mention" data-id="second-ben">@Ben_Ode</span></p>', '@[second-ben]'],
  ])('%s', (html, markdown) => {
    expect(toMarkdown(html)).toBe(markdown);
  });

  it.each([
    'a\nb\n\n\nc',
    '**a** _b_ ~~c~~ `d` snake_case 2 * 3',
    'a\n*   b\n    *   c\n        1.  d\n*   e\n\nf',
    '9.  a\n10.  b\n     *   c',
    '*   a\n\n\nb',
    '*   3. a\n*   # b\n*   \u2060\n    1.  - c',
    '>a\n>\n>b\nc\n\n>d',
    '>5\n>6\n\n> 5\n>\u2060',
    '>*   a\n>     *   b',
    '>```\n>a\n>   b\n>```',
    '## a\nb',
    'a\n```\n  * :) \\* <b>&amp;</b>\n\n\n\tb\n```\n\nc',
    '````\n```\n````',
    '``a`b``',
    '@[ben] @[eve] @[nobody]',
    '<img src=x onerror=alert(1)> &amp; a|b',
    'https://a.test/a_b_c?d[0]=1',
    '$\\frac{a}{b}$ and\n$$\n\\sum_{i} [a]\n$$',
    'C:\\temp [a]\n\\- b',
    '[a_b_](https://a.test/c_d_) \\*c\\*',
    '[**a** [1]](https://a.test) and [b](https://b.test)',
    'so\n3.  a\n17.  b\n\n1.  c\n\n1.  d',
    'half ',
    'a\n*   b\n    *   \u2060',
    '3.  a\n17.  \u2060',
    '>a\n>\n>\u2060',
    '*   a\n\n\n',
    '```\na\n\n```',
  ])('%j comes back from the editor as it went in', (markdown) => {
    expect(toMarkdown(toEditorHtml(markdown, nameOf))).toBe(markdown);
  });
});

describe('whatever stands in the editor', () => {
  const SIGNS = [
    '*',
    '**',
    '***',
    '_',
    '__',
    '~',
    '~~',
    '`',
    '``',
    '\\',
    '[',
    '](',
    ')',
    '!',
    '|',
    '<',
    '=',
    '&amp;',
    '$',
    '#',
    '-',
    '+',
    '>',
  ];
  const PLACES = ['%', '%a', 'a%', '%a%', 'a%b%c', '1%2%3', '% a', 'a % b % c', '  %a% b', '(%a%)', '\\%a\\%', 'a%</p><p>%b'];
  const FORMATTED = ['<strong>a</strong>', 'b<em>(c)</em>d', '<s>1</s>2', 'e<code>f</code>g', '<em>h (i</em>)'];

  it.each(SIGNS)('reads the same with %j in it, here and there, and is sent unchanged after an edit', (sign) => {
    for (const place of PLACES) {
      for (const format of ['', ...FORMATTED]) {
        const html = `<p>${place.replaceAll('%', escapeHtml(sign))}${format}</p>`;
        const markdown = toMarkdown(html);
        const [before, after] = [html, toEditorHtml(markdown, nameOf)].map(normal);
        expect(after, markdown).toBe(before);
        expect(textOf(toMessageHtml(markdown, nameOf)), markdown).toBe(textOf(before));
        expect(toMarkdown(after)).toBe(markdown);
      }
    }
  });
});

it('reads blocks of all kinds as they stand in the editor, in any order', MANY_TEXTS, () => {
  let seed = 20_261;
  const oneOf = <Choice>(choices: Choice[]) => choices[(seed = (seed * 48_271) % 2_147_483_647) % choices.length];
  const line = () => `<p>${oneOf(['a', '24. b', '12. March', '- c', '# d', '&gt; e', '$f', 'g$ h', '5$'])}</p>`;
  const item = (depth: number): string => `<li>${line()}${oneOf(['', '', depth < 3 ? list(depth + 1) : ''])}</li>`;
  const list = (depth = 1): string => {
    const items = oneOf([1, 2, 3]);
    const content = Array.from({ length: items }, () => item(depth)).join('');
    return oneOf([`<ul>${content}</ul>`, `<ol>${content}</ol>`, `<ol start="${oneOf([2, 3, 17])}">${content}</ol>`]);
  };
  const quote = () => `<blockquote>${line()}${oneOf([line, list])()}</blockquote>`;
  const blocks = [line, () => '<p></p>', () => list(), () => list(), quote, () => '<pre><code>a\n1. b</code></pre>'];
  for (let count = 0; count < 100; count++) {
    const html = `<p>a</p>${Array.from({ length: 4 }, () => oneOf(blocks)()).join('')}<p>b</p>`;
    expect(linesOf(toEditorHtml(toMarkdown(html), nameOf)), html).toEqual(linesOf(html));
  }
});

/** With the markers of lists, which several lists can share. */
function linesOf(html: string): string[] {
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  return [...body.querySelectorAll('p, pre')].map((line) => {
    const item = line.matches('li > :first-child') ? line.parentElement! : null;
    const list = item?.parentElement as HTMLOListElement | null | undefined;
    const marker = list?.nodeName === 'OL' ? list.start + [...list.children].indexOf(item!) : list?.nodeName;
    return `${marker ?? ''} ${line.parentElement!.nodeName} ${line.textContent}`;
  });
}

it('is copied as it reads, without the signs of its Markdown', () => {
  const markdown =
    'C:\\\\Projekte\\\\\\_alt **a**\n\n>@[ben]\n*   b\n    *   c\n\n3.  [d](https://a.test)\n4.  `e`\n\na|b\n-|-\n1|2';
  expect(clipboardContents(markdown, nameOf)['text/plain']).toBe(
    'C:\\Projekte\\_alt a\n\n@Ben Ode\n- b\n  - c\n3. d\n4. e\na\tb\n1\t2',
  );
});

it.each([3000, 30_000])('is copied with all of its %d lines', (count) => {
  const text = Array.from({ length: count }, (_, line) => `${line}`).join('\n');
  expect(clipboardContents(text, nameOf)['text/plain']).toBe(text);
});

it('shows whatever is pasted in the same way in the editor, in the bubble and in an edit', MANY_TEXTS, () => {
  let seed = 20_261;
  const below = (limit: number) => (seed = (seed * 48_271) % 2_147_483_647) % limit;
  const signs = [
    '*',
    '**',
    '_',
    '__',
    '~~',
    '`',
    '\\',
    '\\\\',
    '[',
    '](',
    ')',
    '!',
    '|',
    '<',
    '>',
    '#',
    '-',
    '+',
    '=',
    '$',
    '.',
    '"',
    '/',
  ];
  const around = () => (below(3) ? '' : signs[below(signs.length)]);
  const word = () => `${around()}${['a', 'Ort', '42', '🎉', 'https://a.test/b_c'][below(5)]}${around()}`;
  const lineOf = (count: number) => `so ${Array.from({ length: count }, word).join(' ')}`;
  for (const text of [...Array.from({ length: 400 }, () => lineOf(1 + below(8))), lineOf(2000), lineOf(4000)]) {
    const pasted = toEditorHtml(text, nameOf, 'typed');
    const markdown = toMarkdown(pasted);
    expect(textOf(toMessageHtml(markdown, nameOf)), text).toBe(textOf(pasted));
    expect(textOf(toEditorHtml(markdown, nameOf)), text).toBe(textOf(pasted));
    expect(textOf(pasted).replace(/[*_~`]/g, ''), text).toBe(text.replace(/[*_~`]/g, ''));
  }
});

it('finds the first web address of a text, and tells an e-mail address', () => {
  expect(['see (https://a.test/b), www.c.test', 'ben@a.test'].map(getFirstLinkFromMsg)).toEqual(['https://a.test/b', '']);
  expect(['ben@a.test', 'https://ben@a.test'].map(isEmail)).toEqual([true, false]);
});
