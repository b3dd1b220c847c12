import { mergeLines } from './lines';

it.each([
  {
    both: 'added at the end',
    base: 'milk/bread',
    theirs: 'milk/bread/eggs',
    mine: 'milk/bread/tea',
    merged: 'milk/bread/eggs/tea',
  },
  { both: 'added the same', base: 'milk', theirs: 'milk/eggs', mine: 'milk/eggs', merged: 'milk/eggs' },
  { both: 'took something off', base: 'milk/bread/eggs', theirs: 'bread/eggs', mine: 'milk/bread', merged: 'bread' },
  {
    both: 'changed one line',
    base: 'milk/bread',
    theirs: 'oat milk/bread',
    mine: 'milk, 2/bread',
    merged: 'oat milk/milk, 2/bread',
  },
  { both: 'changed other lines', base: 'a//b//c', theirs: 'a, b//b//c', mine: 'a//b//d//c', merged: 'a, b//b//d//c' },
  {
    both: 'changed a numbered list',
    base: '1.  a/    *   b/    *   c/2.  d//3. e',
    theirs: '1.  new/2.  a/    *   b/    *   c/3.  d//3. e',
    mine: '1.  a/    *   c/2.  d, too//3. e',
    merged: '1.  new/2.  a/    *   c/3.  d, too//3. e',
  },
  {
    both: 'made a list longer than nine items',
    base: '1. a/2. b/3. c/4. d/5. e/6. f/7. g/8. h/   - i',
    theirs: '1. new/2. a/3. b/4. c/5. d/6. e/7. f/8. g/9. h/   - i',
    mine: '1. a/2. b/3. c/4. too/5. d/6. e/7. f/8. g/9. h/   - i',
    merged: '1. new/2. a/3. b/4. c/5. too/6. d/7. e/8. f/9. g/10. h/    - i',
  },
  {
    both: 'changed a list of dates',
    base: '3. May/17. May/17. May, too',
    theirs: '17. May/17. May, too/21. May',
    mine: '3. May/9. May/17. May',
    merged: '9. May/17. May/21. May',
  },
  {
    both: 'wrote in a rota that begins on the first of a month',
    base: '1.  May/Ana/8.  May/Ben',
    theirs: '1.  May/Ana/8.  May/Dov/15.  May/Eva',
    mine: '1.  May/Ana/8.  May/Ben/22.  May/Cleo',
    merged: '1.  May/Ana/8.  May/Dov/15.  May/Eva/22.  May/Cleo',
  },
  {
    both: 'wrote names below days in a row',
    base: '1.  May/2.  May/3.  May',
    theirs: '1.  May//Ana/2.  May/3.  May',
    mine: '1.  May/2.  May//Ben/3.  May',
    merged: '1.  May//Ana/2.  May//Ben/3.  May',
  },
  {
    both: 'wrote names on days in a row, one below the day and the other beside it',
    base: '1.  May/2.  May/3.  May',
    theirs: '1.  May//Ana/2.  May/3.  May',
    mine: '1.  May/2.  May: Ben/3.  May',
    merged: '1.  May//Ana/2.  May: Ben/3.  May',
  },
  {
    both: 'went on with a rota, one below its last date and the other with the next',
    base: '1.  May//Ana/8.  May',
    theirs: '1.  May//Ana/8.  May/15.  May',
    mine: '1.  May//Ana/8.  May//Ben',
    merged: '1.  May//Ana/8.  May//Ben/15.  May',
  },
  {
    both: 'changed an agenda that has notes, points below its items and a second break, which one of them took out',
    base: '1.  Ana//late/2.  Break/3.  Ben/    1.  News/4.  Break',
    theirs: '1.  Ana//late/2.  Break/3.  Ben/    1.  News',
    mine: '1.  Ana//late/2.  Break/3.  Cleo/4.  Ben/    1.  News/5.  Break',
    merged: '1.  Ana//late/2.  Break/3.  Cleo/4.  Ben/    1.  News',
  },
  {
    both: 'changed a rota, and one of them took out what is past',
    base: '1.  May: Ana/8.  May: Ben/15.  May: Ana',
    theirs: '15.  May: Ana',
    mine: '1.  May: Ana/8.  May: Ben/15.  May: Ana, 9:00',
    merged: '15.  May: Ana, 9:00',
  },
  {
    both: 'moved a date',
    base: '3. May/10. May/17. May',
    theirs: '10. May/3. May/17. May',
    mine: '10. May/17. May/3. May',
    merged: '10. May/3. May/17. May',
  },
  { both: 'changed a list from a phone', base: '- a/- b', theirs: '*   a/*   b/*   c', mine: '*   b', merged: '*   b/*   c' },
  {
    both: 'changed lines, and one has numbered them',
    base: 'a/b',
    theirs: '1.  a/2.  b',
    mine: 'a/b/c',
    merged: '1.  a/2.  b/c',
  },
  {
    both: 'changed what stands in it several times',
    base: 'Mon/Ben/Tue/Ana/Wed/Ben',
    theirs: 'Mon/Cleo/Tue/Ana/Wed/Ben',
    mine: 'Mon/Ben/Tue/Dov/Wed/Ben',
    merged: 'Mon/Cleo/Tue/Dov/Wed/Ben',
  },
  { both: 'wrote the same in two places', base: 'a/b', theirs: 'a/Ben/b', mine: 'a/b/Ben', merged: 'a/Ben/b/Ben' },
  {
    both: 'wrote below an item, and one of them what belongs to it',
    base: '*   a/*   b',
    theirs: '*   a/*   new/*   b',
    mine: '*   a/    *   more on a/*   b',
    merged: '*   a/    *   more on a/*   new/*   b',
  },
  {
    both: 'wrote below a paragraph, and one of them what belongs to it',
    base: 'a/Next://b/Next:',
    theirs: 'a/Next://new/Next://b/Next:',
    mine: 'a/Next:/call//b/Next:',
    merged: 'a/Next:/call//new/Next://b/Next:',
  },
  { both: 'changed it, and one of them its order', base: 'a/b/c', theirs: 'c/a/b', mine: 'a/b, too/c', merged: 'c/a/b, too' },
  { both: 'moved a line', base: 'a/b/c', theirs: 'b/a/c', mine: 'b/c/a', merged: 'b/a/c' },
  {
    both: 'dealt with a line that one has moved and the other taken out',
    base: 'a/b/c',
    theirs: 'b/c/a',
    mine: 'b/c',
    merged: 'b/c',
  },
  { both: 'emptied it and went on', base: 'milk', theirs: '', mine: 'milk/tea', merged: 'tea' },
  { both: 'began with nothing', base: '', theirs: 'milk', mine: 'tea', merged: 'milk/tea' },
])('keeps what both have done when they $both', ({ base, theirs, mine, merged }) => {
  const [from, them, me] = [base, theirs, mine].map((text) => text.replaceAll('/', '\n'));
  expect(mergeLines(from, them, me).replaceAll('\n', '/')).toBe(merged);
  expect(mergeLines(from, from, me)).toBe(me);
  expect(mergeLines(from, them, from)).toBe(them);
});

it('joins two long texts that have nothing in common in a moment', () => {
  const text = (name: string) => Array.from({ length: 20_000 }, (_, index) => `${name} ${index}`).join('\n');
  expect(mergeLines(text('a'), text('b'), text('c')).split('\n')).toHaveLength(40_000);
});
