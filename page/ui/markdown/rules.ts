/**
 * How the text of a message is read, by example. Beside each pattern stands a text that would be read otherwise without it, and
 * where it isn't read just as it stands, what it becomes. The test takes out one row after the other, so a row that nothing needs
 * any longer fails.
 */
export type Rule = readonly [pattern: RegExp, text: string, html?: string];
type Rules = Record<keyof typeof RULES, readonly Rule[]>;

export const RULES = {
  mention: [[/@\[([^[\]\s]{1,128})\]/, '@[ben]', '<div><span>@Ben Ode</span></div>']],

  /** Text, whatever signs are in it. */
  word: [
    [/[\p{LC}\p{N}\p{Pe}=]`+/u, 'it`s what it`s'],
    [/¯\\_\(ツ\)_\/¯/u, '¯\\_(ツ)_/¯'],
    [/\(\*[´^°ﾟ＾≧￣・⌒'][^\s()]{1,6}\)/u, '(*´▽`*) (*⌒▽⌒*)'],
    // From a phone. A desktop would have doubled each backslash, and puts one only before signs of Markdown.
    [/(?!(?:\\[\\`*_~$[\]|#+\-=>]|(?<=\d)\\[.)]|[^\\\s@`])*(?:[\s@`]|$))\\[^\s@`]*/, '\\\\server\\share\\_old'],
    // An element of a list in a program.
    [/[\p{LC}\p{N}\p{Pe}_]\[(?=[^\s[\]]*\]\((?!https?:|tel:))/u, 'on[type](event.target)'],
  ],

  /** Stars and underscores that are text: a format hugs words, and stands outside of them. */
  idleSign: [
    [/(?<=(?<sign>[^\s\p{L}\p{N}\p{Cf}*_]))[*_](?=\k<sign>)/u, '♥*♥*♥'],
    [/(?<=[<>^\-=:;´°])_(?=[<>^\-=;´°(])/u, '>_< and >_<'],
    [/(?<=\([^\s()*_\p{Cf}]{0,9})[*_](?=[^\s()*_\p{Cf}]{0,9}\))/u, '(;_:) (;_:)'],
    [/\*(?=[-~=]\*)|(?<=\*[-~=])\*/, 'wow *-*'],
    [/\*+(?=[)>])(?<=[(<][\p{L}_][^()<>*\n]*\*+)/u, 'int *a = (my_type*) b'],
    // A format may have begun in a line above. Only the end of its line tells a pointer from one that ends here.
    [/\*+(?<=(?:^|\n)[^*\n]*[\p{LC}\p{N}>]\*+)(?=.*[\p{L}\p{N}"'\])] ?[;,{)] *(?:\/\/.*)?(?:\n|$))/u, 'char *a;\nchar* b;'],
    // While it is being typed.
    [/\*+$(?<=[(<]\p{L}[\w ]*\*+)/u, 'int *a = (my_type*'],
    [/(?<=[\p{LC}\p{N}\p{Pe}\p{Sc}%/])[*_]+(?=[\p{LC}\p{N}])/u, '*innen und Lehrer*innen'],
    [/(?<=(?:^|[\s\p{Ps}/\\^])["']?)[*_]+(?=["']?(?:$|[\s\p{Pe},;:/\\^]|\.(?!\.)))/u, 'del *.*'],
    [/_{2,}/u, '__init__'],
    [/(?<=[@$])_(?=[;)[{])/u, 'my ($a) = @_;\nprint $_;'],
    [/_(?=[^_]* = [^_]*_)/u, '_a = 1, b_ = 2'],
  ],
  /** Right after it no format begins. */
  endOfWord: [[/[\p{LC}\p{N}\p{Pe}\p{Sc}%/.*]\p{Ps}*/u, 'f(*x*)']],
  /** It ends in its line: in a program, lines between backticks are a text of several lines. */
  inlineCode: [[/(?<fence>`+)[^`\n](?:.*[^`\n])?\k<fence>(?!`)/, 'a `b\nc` `d`', '<div>a `b</div><div>c` <code>d</code></div>']],
  /** A single one is an ornament, or means "about". */
  strike: [[/~~/, '~5~ ~~a~~', '<div>~5~ <s>a</s></div>']],

  /** TeX between dollar signs. */
  formula: [
    [/\$(?:[^$\n`"~]|(?<![\s=!])~)*[^\s$\\`"~]\$/u, '$a*b*c$', '<div><span>$a*b*c$</span></div>'],
    [/\$\$(?![\s.,;])(?=[^$]*[\p{L}\p{N}])[^$"]*[^$"\s]\$\$/u, '$$a^2$$', '<div><span>$$a^2$$</span></div>'],
  ],
  afterFormula: [
    [/$/u, '$x$', '<div><span>$x$</span></div>'],
    [/[\s\p{Lo}\p{Pe}\p{Pi}\p{Pf}\p{Pd}\p{Cf}.,;:!?…。，、；：！？]/u, '当$x>0$时', '<div>当<span>$x&gt;0$</span>时</div>'],
  ],
  /** It ends its line. On one line it also has a sign of TeX, which "Pizza $$ or Sushi $$" has not. */
  formulaInLines: [
    [
      /\$\$(?=[^\S\n]*\n|[^$"\\^_={}+<>]*[\\^_={}+<>])\s[^$"]*\s\$\$(?=[^\S\n]*(?:\n|$))/u,
      '$$\n\\pi\n$$',
      '<div><span>$$\n\\pi\n$$</span></div>',
    ],
  ],
  /** Prices, variables and the like. */
  noFormula: [
    [/(?<=[\w$\\)\]}+*?|^.])/u, '^(a|b)$ and x.$y$'],
    [/\$[\s.,;:!?@#*)\]]/u, '$?=$?'],
    [/\$\d[^$\n\\]* \p{L}{2}/u, '$10, and you have 5$'],
  ],

  /** To copy. Only with "+", a "0" or brackets at its beginning do blanks belong to a number. */
  phoneNumber: [
    [/\+\d(?:[ ()/-]{0,2}\d){7,12}/u, '+1 (202) 555-0101', '<div><span>+1 (202) 555-0101</span></div>'],
    // After other digits a "0" begins a group of an account's number.
    [/(?<!\d )00\d(?:[ ()/-]{0,2}\d){7,12}/u, '0044 20 7946 0018', '<div><span>0044 20 7946 0018</span></div>'],
    [/(?<!\d )(?:\(0\d{2,4}\)|0\d{2,4})(?:[ /-]{0,2}\d){5,8}/u, '(030) 123 456', '<div><span>(030) 123 456</span></div>'],
    [/\(\d{3}\) ?\d{3}[ -]\d{4}/u, '(202) 555-0102', '<div><span>(202) 555-0102</span></div>'],
    [/(?:\+?\d{1,3})?-?\(?\d{1,4}\)?-?\d{1,4}-?\d{1,4}-?\d{3,9}/u, '12025550102', '<div><span>12025550102</span></div>'],
  ],

  /** Brackets in it come in pairs. */
  linkName: [
    [/[^[\]\n]/u, '[a](https://a.test)', '<div><a href="https://a.test" title="https://a.test">a</a></div>'],
    [/\[[^[\]\n]*\]/u, '[plan [2]](https://a.test)', '<div><a href="https://a.test" title="https://a.test">plan [2]</a></div>'],
  ],
  linkTarget: [
    [/https?:\/\//u, '[a](https://hotel:8080)', '<div><a href="https://hotel:8080" title="https://hotel:8080">a</a></div>'],
    [/tel:/u, '[tel:112](tel:112)', '<div><span>112</span></div>'],
    [
      /(?<![\p{LC}\p{N}\p{Pe}_]\[[^\s[\]]*\]\()[\p{L}\d-]+\./u,
      '[a](a.test)',
      '<div><a href="https://a.test" title="https://a.test">a</a></div>',
    ],
  ],
  /** Signs of Markdown that no address holds. */
  endOfAddress: [
    [/\\?`/, 'www.a.test\\`', '<div><a href="https://www.a.test">www.a.test</a>`</div>'],
    [/\u2060/, 'www.a.test\u2060b', '<div><a href="https://www.a.test">www.a.test</a>b</div>'],
  ],

  /** Lines that begin no list and no heading. */
  plainLine: [
    [/ {0,3}(?:[*+-]|\d+[.)]|#[# ]*) *(?:\n|$)/, '*\n# ###'],
    [/ \*/, ' * Does it.'],
    [/ {0,3}\+/, '+ 1 guest'],
    // What is taken off a sum.
    [/(?:[+-] [^\d\n]*\d.*\n){1,9}=[^=>\n]*\d/, '1200\n- 300\n= 900'],
    // A line that was taken out of an indented program. Before the text of an item stand one or three blanks.
    [/- {2}(?! [^\s*])/, '-  return a\n-   * Does it.'],
    [/[*-]\t/, '-\treturn a'],
    [/ {0,3}\* \{/, '* { x: 1 }'],
    [/ {0,3}[*-] [*-](?:\s|$)/, '* * * * * backup'],
    [/ {0,3}0\d/, '007. Bond'],
    // A year, for which there is no room beside an item.
    [/ {0,3}\d{4}/, '2026. május 5.'],
    [/ {0,3}\d+\)/, '1) yes 2) no'],
    [/ {0,3}\d+\. \d+\.(?!\d)/, '24. 12. 2026'],
  ],
  /** With text right above or below it, "# install" is a comment in a program, when it was typed or pasted. */
  gapAbove: [[/^\s*$|\n\s*\n$/, '# a\n\nb', '<h1>a</h1><div><br></div><div>b</div>']],
  gapBelow: [[/^.*\n[ \t]*(?:\n|$)/, '# a\n\nb', '<h1>a</h1><div><br></div><div>b</div>']],
  /** The line above a star that stands in a program's comment, and is no bullet. */
  comment: [[/(?:\/\*|(?:^|\n)[ \t]*\*(?:[ \t]|\n|$))(?!.*\*\/).*\n?$/, '/*\n  * Does it.']],
  /** Right below a text, only the two blanks that an editor writes tell a list from a line like "1984. Was a good year". */
  editorsItem: [[/\d+\. {2}\S/, 'so\n3.  a', '<div>so</div><ol start="3"><li><div>a</div></li></ol>']],
  item: [
    [
      /( {0,3})(?:[*+-]|(\d+)[.)])(?: {1,4}(?! )| |(?=\n|$))/,
      '3. March\n17. March',
      '<ol start="3"><li><div>March</div></li></ol><ol start="17"><li><div>March</div></li></ol>',
    ],
  ],
  /** Marked, indented or empty: so a list goes on. */
  restOfList: [
    [/[ \t]/, '- a\n  b', '<ul><li><div>a</div><div>b</div></li></ul>'],
    [/(?:[*+]|-(?! {4}))(?:[ \n]|$)/, '- a\n- b', '<ul><li><div>a</div></li><li><div>b</div></li></ul>'],
    [/\d+[.)](?:[ \t\n]|$)/, '1. a\n2. b', '<ol><li><div>a</div></li><li><div>b</div></li></ol>'],
    [/\n|$/, '- a\n\n- b', '<ul><li><div>a</div></li><li><div>b</div></li></ul>'],
  ],

  /** Behind a ">", these make a text of it. */
  noQuote: [
    [/=/, '>= 5'],
    // "More than", unless further lines are quoted.
    [/(?<=^ {0,3}>)\d.*(?:\n(?! {0,3}>)|$)/, '>50% are missing'],
    // Below a quote, that is its third level.
    [/(?<=^ {0,3}>)>>(?:\s|$)/, '>>> a = 2\n>>>\n>>> a ** 10\n1024\n>>>'],
    [/[.:;_]['-]?[<>()|/DPO](?:\s|$)/, '>_<\n>:('],
  ],
  /** Its first and last line may stand beside the backticks. A single word beside the first ones names the language, if that is all. */
  codeBesideFence: [
    [
      / {0,3}```(?=[^`\n]*\n)(?<code>[^`]*[^`\s])\s*```(?<!^ {0,3}```\S* *\n[^`]*\n *```)(?!`) *\n?/,
      '```ls\ncd a```\n```ls -l\n cd a\n```',
      '<pre><code>ls\ncd a</code></pre><pre><code>ls -l\n cd a</code></pre>',
    ],
  ],
  /** Tildes are an ornament, and so are backticks with nothing below them. */
  codeFence: [[/ {0,3}`{3,}[^\s`]* *\n\s*\S/, '```\na\n```', '<pre><code>a</code></pre>']],
} satisfies Record<string, Rule[]>;

/** Address books put invisible marks around what is copied from them. */
const GAP = String.raw`[\s\p{Cf}]`;

/** What the rules make together. */
export function patternsOf(rules: Rules) {
  const oneOf = (name: keyof Rules) => `(?:${rules[name].map(([{ source }]) => source).join('|') || '(?!)'})`;
  const formula = `${oneOf('formula')}(?=${oneOf('afterFormula')})|${oneOf('formulaInLines')}`;
  const link = String.raw`!?\[${oneOf('linkName')}*\]\(${oneOf('linkTarget')}(?:[^\s()]|\([^\s()]*\))*(?: +"[^"\n]*")?\)`;
  return {
    mention: new RegExp(oneOf('mention')),
    formula: new RegExp(`(?!${oneOf('noFormula')})(?:${formula})`, 'u'),
    phoneNumber: new RegExp(`(?<=^|${GAP})${oneOf('phoneNumber')}(?=[.,;:!?)]*(?:${GAP}|$))`, 'gu'),
    namedLink: new RegExp(link, 'iu'),
    endOfAddress: new RegExp(oneOf('endOfAddress')),
    words: rules.word.map(([pattern]) => pattern),
    idleSigns: new RegExp(oneOf('idleSign'), 'gu'),
    beginningOfFormat: new RegExp(`(?<!${oneOf('endOfWord')})[*_]`, 'uy'),
    inlineCode: new RegExp(`^${oneOf('inlineCode')}`),
    strike: new RegExp(`^${oneOf('strike')}`),
    plainLine: new RegExp(`^${oneOf('plainLine')}`),
    gapAbove: new RegExp(oneOf('gapAbove')),
    gapBelow: new RegExp(oneOf('gapBelow')),
    comment: new RegExp(oneOf('comment')),
    editorsItem: new RegExp(`^${oneOf('editorsItem')}`),
    aboveEditorsItem: new RegExp(`\\n(?=${oneOf('editorsItem')})`),
    item: new RegExp(`^${oneOf('item')}`),
    restOfList: new RegExp(`^${oneOf('restOfList')}`),
    quotedLines: new RegExp(`^(?: {0,3}>(?!${oneOf('noQuote')}).*(?:\\n|$))+`),
    codeBesideFence: new RegExp(`^${oneOf('codeBesideFence')}`),
    codeFence: new RegExp(`^${oneOf('codeFence')}`),
  };
}
