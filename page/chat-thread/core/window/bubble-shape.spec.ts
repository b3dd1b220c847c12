import { MessageContentType, QuoteType, type RelayJson } from '@core/records';
import { testMessage } from '@db/testing/rows';
import { bubbleShape } from './bubble-shape';

const NOON = new Date(2026, 2, 5, 12).getTime();
const DAY = 86_400_000;
const HEARD_LATE = { contentType: MessageContentType.systemMessage, createAt: NOON + DAY };

/** One word for each message: D has a date above it, ( begins a run, ) ends one. */
function shapes(changes: Partial<RelayJson>[], dividerId: string | null = null): string {
  const messages = changes.map((change, index) => testMessage(index, { fromLinkId: 'ana', createAt: NOON, ...change }));
  return messages
    .map((message, index) => bubbleShape(message, (distance) => messages[index + distance], dividerId))
    .map((shape) => `${shape.isShowDateSection ? 'D' : ''}${shape.showAvatarName ? '(' : ''}-${shape.endsRun ? ')' : ''}`)
    .join(' ');
}

describe('bubbleShape', () => {
  it.each<[string, Partial<RelayJson>[], string]>([
    ['one writer makes one run', [{}, {}, {}], 'D(- - -)'],
    ['another writer begins another', [{}, { fromLinkId: 'ben' }, {}], 'D(-) (-) (-)'],
    ['so does another day', [{}, { createAt: NOON + DAY }, { createAt: NOON + DAY }], 'D(-) D(- -)'],
    ['and a label, in either form of the quote', [{}, { quoteJson: `{"quoteType":"${QuoteType.edited}"}` }, {}], 'D(-) (- -)'],
    ['a deleted message stays in its run', [{}, { quoteJson: { quoteType: QuoteType.deleted } }], 'D(- -)'],
    ['a line that was heard of late keeps to the day of what follows', [{}, HEARD_LATE, HEARD_LATE, {}], 'D(-) (-) (-) (-)'],
    ['and tells a day by itself', [{}, HEARD_LATE], 'D(-) D(-)'],
    ['a note stands alone', [{}, { contentType: MessageContentType.note }, {}], 'D(-) (-) (-)'],
  ])('%s', (_, changes, expected) => expect(shapes(changes)).toBe(expected));

  it('breaks a run at the unread divider', () => expect(shapes([{}, {}, {}], 'm001')).toBe('D(-) (- -)'));
});
