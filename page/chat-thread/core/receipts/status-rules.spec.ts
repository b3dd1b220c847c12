import { statusFromReceipts, statusMark, type StatusMark } from './status-rules';

describe('the mark beside a message', () => {
  it.each<[string, { read?: number; delivered?: number; own?: 'pending' | 'sent'; others?: number }, StatusMark | null]>([
    ['waiting for the relay', { own: 'pending' }, 'pending'],
    ['confirmed', { own: 'sent' }, 'sent'],
    ['a receipt that overtook the confirmation', { own: 'pending', delivered: 1 }, 'delivered'],
    ['read', { own: 'sent', read: 1 }, 'seen'],
    ['some of a group have it', { own: 'pending', delivered: 2, others: 3 }, 'sent'],
    ['all of a group have it', { own: 'sent', delivered: 3, others: 3 }, 'delivered'],
    ['some have read it', { own: 'sent', read: 1, delivered: 2, others: 3 }, 'seenBySome'],
    ['all have read it, and one has left since', { own: 'sent', read: 4, others: 3 }, 'seenByAll'],
    ['alone in a group', { own: 'sent', others: 0 }, 'sent'],
    ["another member's, unread", { delivered: 3, others: 3 }, null],
    ["another member's, read", { read: 2, others: 3 }, 'seenBySome'],
  ])('%s', (_, { read = 0, delivered = 0, own, others = 1 }, expected) => {
    const receipts = { readCount: read, deliveredCount: delivered, isSent: own !== 'pending', isPending: own === 'pending' };
    expect(statusMark(statusFromReceipts(receipts, others), read, { isOwn: !!own, isGroup: others !== 1 })).toBe(expected);
  });
});
