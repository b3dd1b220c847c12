import { HttpTestingController } from '@angular/common/http/testing';
import { UnreadBadge } from '@core/conversations/unread-badge';
import { EventType, MessagePayloadType, MessageStatus, QuoteType, RelayMessageType, type RelayJson } from '@core/records';
import { TableName } from '@db/stores';
import { TestDatabase } from '@db/testing/test-database';
import { MessageDeletionService } from '../incoming/message-deletion.service';
import { eventually, TestDesktop } from '../incoming/testing/test-desktop';
import { OutgoingMessages } from '../outgoing/outgoing-messages';
import { PendingTaskReplay } from '../outgoing/pending-task-replay';

const { ackDeliver, ackRead } = MessagePayloadType;

let desk: TestDesktop;
beforeEach(async () => (desk = await TestDesktop.start()));

const stored = async ({ messageId }: RelayJson) => (await desk.db.messageTable.getById(messageId))!;
const counts = async ({ messageId }: RelayJson) => {
  await desk.info.hydrateAggregatedCounts(messageId);
  return [desk.info.getReadCountOfMessage(messageId), desk.info.getDeliveredCountOfMessage(messageId)];
};

describe('the receipts of an own message', () => {
  let own: RelayJson;
  beforeEach(async () => {
    own = await desk.db.messageTable.save(desk.message({ from: 'ana-desk', groupId: 'design', conversationRefId: 'design' }));
  });

  it('count each person once, over restarts and devices', async () => {
    await desk.receipt(ackDeliver, 'ben', own);
    await desk.receipt(ackDeliver, 'cleo', own);
    await desk.receipt(ackRead, 'ana', own);
    await desk.restart();
    await desk.receipt(ackDeliver, 'ben-desk', own);
    await desk.receipt(ackRead, 'ben-desk', own);
    await desk.restart();
    expect(await counts(own)).toEqual([1, 1]);
    expect([...desk.info.getReadUsersOfMessage(own.messageId)]).toEqual(['ben']);
  });

  it.each([{ fromLinkId: 'read_count' }, { fromLinkId: 'x'.repeat(1_000_000) }])(
    'leave out a malformed one (%#)',
    async (fields) => {
      const people = { from: 'ben', fromLinkId: 'ben', msgOriginatorLinkId: 'ana' };
      await desk.deliver('design/read', { type: ackRead, messageId: own.messageId, groupId: 'design', ...people, ...fields });
      expect(await counts(own)).toEqual([0, 0]);
    },
  );

  it('never fall back from sent to pending', async () => {
    await desk.info.saveOwnMessageStatus(own, MessageStatus.sent);
    await desk.restart();
    await desk.info.saveOwnMessageStatus(own, MessageStatus.pending);
    expect([desk.info.isMessageSent(own.messageId), desk.info.isMessagePending(own.messageId)]).toEqual([true, false]);
  });

  it("take the back end's counts and keep them", async () => {
    const asking = desk.info.saveMessageStatusFromService({ message_ids: [own.messageId], group_id: 'design' }, 'design');
    const request = desk.get(HttpTestingController).expectOne(({ url }) => url.endsWith('/v2/messaging/ack-count'));
    request.flush({ success: [{ message_id: own.messageId, read: 2, delivered: 5 }] });
    await asking;
    await desk.restart();
    await desk.info.processMessageACK({ message_id: own.messageId, read: 4, delivered: 1 }, 'design');
    expect(await counts(own)).toEqual([4, 3]);
  });

  it("start anew with an edit, although the back end still counts the old text's readers", async () => {
    await desk.receipt(ackRead, 'ben', own);
    await desk.receive(desk.change(own, { quoteType: QuoteType.edited }, { from: 'ana-laptop' }));
    await desk.info.processMessageACK({ message_id: own.messageId, read: 1, delivered: 0 }, 'design');
    expect([...(await counts(own)), desk.info.isMessageSent(own.messageId)]).toEqual([0, 0, true]);
  });

  it("come with the phone's history, without the author's own devices", async () => {
    await desk.info.saveMsgStatusFromMessageResponsePayload([
      { ...own, readUsers: '["ben-desk","ana"]', deliveredUsers: '["ben","cleo"]' },
    ]);
    await desk.restart();
    expect(await counts(own)).toEqual([1, 1]);
  });
});

it('starts the receipts of an edited message anew, also when the program ends as soon as the edit is stored', async () => {
  const outgoing = desk.get(OutgoingMessages);
  const design = desk.conversation('design')!;
  const message = await outgoing.sendText(design, 'Frist');
  await desk.receipt(ackRead, 'ben', message);
  desk.get(TestDatabase).failsWhen = ({ operationType }) => operationType !== 'saveTogether' && !operationType.startsWith('get');
  await outgoing.editText(design, message, 'First');

  await desk.restart();
  await desk.get(PendingTaskReplay).executePendingTask();
  expect([(await stored(message)).msg, await counts(message)]).toEqual(['First', [0, 0]]);
});

describe('what is unread', () => {
  it('survives a restart, and is read at once and for all own devices and the sender', async () => {
    const [first, second] = [desk.message(), desk.message()];
    await desk.receive(first, second);
    await desk.restart();
    expect(desk.info.getFirstUnreadMessageDividerId('ben')).toEqual({ messageId: first.messageId, sequenceId: 1 });
    desk.takeTopics();

    const reading = desk.info.publishMessageReadAck(await stored(first));
    expect(desk.conversation('ben')!.unreadCount).toBe(1);
    await reading;
    expect(desk.takeTopics()).toEqual(['ana/read', 'ana-laptop/read', 'ben/read', 'ben-desk/read']);

    await desk.restart();
    await desk.receive(first);
    expect(desk.conversation('ben')!.unreadCount).toBe(1);
  });

  it('is read here and for the others, or for nobody', async () => {
    const message = desk.message();
    await desk.receive(message);
    desk.takeTopics();
    desk.get(TestDatabase).failsWhen = ({ dbName }) => dbName === TableName.messageStatusDB;
    await desk.info.publishMessageReadAck(message).catch(() => undefined);

    await desk.restart();
    await desk.get(PendingTaskReplay).executePendingTask();
    expect([desk.conversation('ben')!.unreadCount, desk.takeTopics()]).toEqual([1, []]);
  });

  it('is read by the next run when the program ends in the middle of reading it all', async () => {
    const messages = [desk.message(), desk.message()];
    await desk.receive(...messages);
    vi.spyOn(desk.db.messageTable, 'getById').mockReturnValue(new Promise(() => undefined));
    void desk.info.markAsRead('ben');
    await eventually(async () => expect(await desk.db.pendingTaskTable.getAllPendingTask()).toHaveLength(1));

    await desk.restart();
    expect(desk.conversation('ben')!.unreadCount).toBe(2);
    await desk.get(PendingTaskReplay).executePendingTask();
    expect(desk.conversation('ben')!.unreadCount).toBe(0);
    expect(desk.published.filter(({ topic }) => topic === 'ben/read')).toMatchObject(
      messages.map(({ messageId }) => ({ payload: { messageId } })),
    );
  });

  it.each([false, true])('is marked on all own devices though the program ends first (read again: %s)', async (isReadAgain) => {
    const message = desk.message();
    await desk.receive(message);
    await desk.info.publishMessageReadAck(await stored(message));
    const tell = desk.connector.publishUnreadMark.mockReturnValue(new Promise(() => undefined));
    await desk.info.markAsUnreadEverywhere(await stored(message), 'ben');
    if (isReadAgain) await desk.info.publishMessageReadAck(await stored(message));

    await desk.restart();
    tell.mockReset().mockResolvedValue(true);
    await desk.get(PendingTaskReplay).executePendingTask();
    await eventually(async () => expect(await desk.db.pendingTaskTable.getAllPendingTask()).toEqual([]));
    expect(tell.mock.calls.map(([{ messageId }]) => messageId)).toEqual(isReadAgain ? [] : [message.messageId]);
  });

  it('leaves out a message that another own device read before it came here', async () => {
    const message = desk.message();
    await desk.receipt(ackRead, 'ana-laptop', message);
    await desk.restart();
    await desk.receive(message);
    expect(desk.conversation('ben')!.unreadCount).toBe(0);
  });

  it.each(['ben-desk', 'ana-laptop'])(
    'takes back a message of %s that was marked unread elsewhere, until it is read again',
    async (from) => {
      const message = desk.message({ from, receivers: ['ben'] });
      await desk.receive(message);
      await desk.info.markAsRead('ben');
      const before = await counts(message);

      const payloads = { messageId: message.messageId, conversationId: 'ben', threadId: 'ben' };
      await desk.fromPhone({ messageType: RelayMessageType.markAsUnread, senderId: 'ana-laptop', payloads });
      await desk.receipt(ackRead, 'ana-desk', message);
      await desk.restart();
      await desk.info.saveMsgStatusFromMessageResponsePayload([{ ...(await stored(message)), readUsers: '["ana"]' }]);
      expect(desk.conversation('ben')!.unreadCount).toBe(1);
      expect(await counts(message)).toEqual(before);

      await desk.receipt(ackRead, 'ana', message);
      await desk.restart();
      expect(desk.conversation('ben')!.unreadCount).toBe(0);
      expect(await counts(message)).toEqual(before);
    },
  );

  it('is no message that was deleted before another device, which had yet to hear of that, marked it as unread', async () => {
    const message = desk.message();
    await desk.receive(message, desk.change(message, { quoteType: QuoteType.deleted }));
    const payloads = { messageId: message.messageId, conversationId: 'ben', threadId: 'ben' };
    await desk.fromPhone({ messageType: RelayMessageType.markAsUnread, senderId: 'ana-laptop', payloads });
    expect(desk.info.getUnreadCount('ben')).toBe(0);
  });

  it('keeps the user among the readers, however many read after it was marked unread', async () => {
    const message = desk.message({ groupId: 'design', conversationRefId: 'design' });
    await desk.receive(message);
    await desk.info.markAsRead('design');
    await desk.info.markAsUnreadMessage(message.messageId);
    await desk.receipt(ackRead, 'cleo', message);
    expect(await counts(message)).toEqual([2, 0]);
    await desk.restart();
    await desk.receipt(ackRead, 'dan', message);
    expect([...(await counts(message)), desk.conversation('design')!.unreadCount]).toEqual([3, 0, 1]);
  });

  it('counts a reply under its thread and its conversation, and on the badge unless the thread is muted', async () => {
    const root = desk.message();
    await desk.receive(root, desk.message({ messageThreadId: root.messageId }));
    const badge = () => desk.get(UnreadBadge).badgeCount();
    expect([desk.info.getUnreadCount(root.messageId), desk.conversation('ben')!.unreadCount, badge()]).toEqual([1, 2, 2]);

    desk.preferences.set(root.messageId, { muted: true });
    await desk.event(EventType.userPreferenceUpdate, { target_type: 'thread', target_id: root.messageId });
    expect(badge()).toBe(1);
    await desk.restart();
    await eventually(() => expect(badge()).toBe(1));

    await desk.info.markThreadAsRead(root.messageId);
    expect([desk.info.getUnreadCount(root.messageId), desk.conversation('ben')!.unreadCount]).toEqual([0, 1]);

    await desk.receive(desk.message({ messageThreadId: root.messageId }));
    await desk.get(MessageDeletionService).deleteChatHistory('ben');
    await desk.receive(desk.message());
    await eventually(() => expect(badge()).toBe(1));
  });

  it('drops, without a receipt, a message that is not stored', async () => {
    await desk.info.markAsUnreadMessage('elsewhere', null, { conversationRefId: 'design', threadId: 'design' });
    expect([...desk.info.getSelfUnreadMessages('design')]).toEqual(['elsewhere']);
    await desk.info.markAsRead('design');
    await desk.restart();
    expect([desk.conversation('design')!.unreadCount, desk.published]).toEqual([0, []]);
  });
});
