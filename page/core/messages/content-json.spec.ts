import { isSingleEmoji } from './content-json';

it.each([
  [['👍', ' 👍🏽 ', '❤️', '☝🏿', '🇪🇺', '3️⃣', '👩‍❤️‍👨', '🧑🏻‍🤝‍🧑🏿', '🏴‍☠️', '🏴󠁧󠁢󠁷󠁬󠁳󠁿'], true],
  [['', '3', '©', '👍👍', '👍 ok', '🇪🇺🇪🇺', '👩‍'], false],
])('%j: each a single emoji? %j', (texts, expected) => {
  expect(texts.map(isSingleEmoji)).toEqual(texts.map(() => expected));
});
