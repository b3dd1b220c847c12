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
  { both: 'emptied it and went on', base: 'milk', theirs: '', mine: 'milk/tea', merged: 'tea' },
  { both: 'began with nothing', base: '', theirs: 'milk', mine: 'tea', merged: 'milk/tea' },
])('keeps what both have done when they $both', ({ base, theirs, mine, merged }) => {
  const [from, them, me] = [base, theirs, mine].map((text) => text.replaceAll('/', '\n'));
  expect(mergeLines(from, them, me).replaceAll('\n', '/')).toBe(merged);
  expect(mergeLines(from, from, me)).toBe(me);
  expect(mergeLines(from, them, from)).toBe(them);
});
