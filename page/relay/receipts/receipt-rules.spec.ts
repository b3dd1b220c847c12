import { MessagePayloadType, MessageStatus } from '@core/records';
import { MessageReceipts, statusRow } from './message-receipts';
import { refOfReceipt, receiptEffect, type ResolvedReceipt } from './receipt-rules';
import { UnreadMessages } from './unread-messages';

const me = { userId: 'ana-desk', linkId: 'ana' };
const { ackDeliver, ackRead } = MessagePayloadType;
const ref = { messageId: 'm', conversationRefId: 'design', threadId: null, sequenceId: 1 };

describe('a receipt', () => {
  it.each<[ResolvedReceipt['type'], string, string, string, string]>([
    [ackDeliver, 'ben-desk', 'ana', 'delivered', 'ben'],
    [ackRead, 'ben', 'ana', 'read', 'ben'],
    [ackRead, 'ben', 'ben', 'none', 'ben'],
    [ackDeliver, 'ana-desk', 'ben', 'receivedHere', 'ben'],
    [ackDeliver, 'ana-laptop', 'ben', 'none', 'ben'],
    [ackDeliver, 'ana-desk', 'ana', 'none', 'ana'],
    [ackRead, 'ana-laptop', 'ben', 'readByMe', 'ben'],
  ])('%s from %s for a message of %s means %s', (type, from, author, effect, conversationRefId) => {
    const people = { from, fromLinkId: from.split('-')[0], msgOriginator: author, msgOriginatorLinkId: author };
    const receipt = { type, messageId: 'm', groupId: '', sequenceId: 1, ...people };
    expect(receiptEffect(receipt, me)).toBe(effect);
    expect(refOfReceipt(receipt, me)).toEqual({ ...ref, conversationRefId });
  });
});

describe('the counts of a message', () => {
  /** A name alone is a delivery, with "!" a read; a pair is the back end's count of read and delivered. */
  type Step = string | [unknown, unknown];
  const apply = (receipts: MessageReceipts, step: Step) => {
    if (typeof step !== 'string') return receipts.report(...step);
    return step.endsWith('!') ? receipts.addReader(step.slice(0, -1)) : receipts.addReceiver(step);
  };

  it.each<[string, Step[], number, number]>([
    ['reading moves a person on', ['ben', 'cleo', 'ben!'], 1, 1],
    ['a delivery after the read changes nothing', ['ben!', 'ben'], 1, 0],
    ['two devices are one person', ['ben', 'ben', 'cleo!', 'cleo!'], 1, 1],
    [
      'a report lowers delivered as people read',
      [
        [0, 3],
        [2, 1],
      ],
      2,
      1,
    ],
    [
      'a late report changes nothing',
      [
        [2, 1],
        [1, 1],
      ],
      2,
      1,
    ],
    ['a receipt that the back end has counted is not added', [[1, 1], 'ben!', 'cleo'], 1, 1],
    ['a malformed report counts as 0', ['ben', [NaN, '7']], 0, 1],
  ])('%s', (_, steps, read, delivered) => {
    const receipts = new MessageReceipts();
    for (const step of steps) apply(receipts, step);
    expect([receipts.readCount, receipts.deliveredCount]).toEqual([read, delivered]);
  });

  it('go on after a restart where they stood', () => {
    const before = new MessageReceipts();
    before.addReceiver('ben');
    before.addReceiver('cleo');
    const people = ['ben', 'cleo'].map((linkId) => statusRow(ref, linkId, MessageStatus.delivered));
    const after = new MessageReceipts();
    after.restore([...before.countRows(ref), ...people, statusRow(ref, 'ana', MessageStatus.sent, 0)], 'ana');
    expect(['cleo', 'ben!'].map((step) => apply(after, step))).toEqual([false, true]);
    expect([after.readCount, after.deliveredCount, after.ownStatus]).toEqual([1, 1, MessageStatus.sent]);
  });
});

describe('unread messages', () => {
  it('count replies under their thread and their conversation, and know the first', () => {
    const unread = new UnreadMessages();
    unread.add({ ...ref, messageId: 'marked', sequenceId: null });
    unread.add({ ...ref, messageId: 'main', sequenceId: 9 });
    unread.add({ ...ref, messageId: 'reply', sequenceId: 5, threadId: 'root' });
    expect([unread.count('design'), unread.count('root')]).toEqual([3, 1]);
    expect(unread.first(unread.under('design')).messageId).toBe('main');
    unread.remove('reply');
    expect([unread.count('design'), unread.count('root'), unread.repliesIn('design').size]).toEqual([2, 0, 0]);
  });
});
