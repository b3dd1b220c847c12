import { provideHttpClient } from '@angular/common/http';
import { HttpTestingController, provideHttpClientTesting } from '@angular/common/http/testing';
import { TestBed } from '@angular/core/testing';
import { directoryProviders } from '@account/start-up/account.providers';
import { ChatThreadInfoList } from '@core/columns';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import {
  getUserInformationFromUserObject,
  MessageContentType,
  MessagePayloadType,
  orderIdBehind,
  QuoteType,
  type RelayJson,
  RelayMessageType,
  type TypingPayload,
} from '@core/records';
import { UserState } from '@core/state/user-state';
import { setBrowserWindow } from '@core/device/stored-keys';
import { DbOperationService } from '@db/db-operation.service';
import { testMessage } from '@db/testing/rows';
import { provideTestDatabase, TestDatabase } from '@db/testing/test-database';
import { CentrifugalService } from '@relay/connection/centrifugal.service';
import { MqttConnectorService } from '@relay/connection/mqtt-connector.service';
import { PayloadProcessorService } from '@relay/dispatch/payload-processor.service';
import { RecentDeletions } from '@relay/incoming/recent-deletions';
import { storedFormOf } from '@relay/incoming/stored-form';
import { ConversationService } from '@relay/conversations/conversation.service';
import type { HistoryAnswer } from '@relay/dispatch/phone-payloads';
import { MessageInfoService } from '@relay/receipts/message-info.service';
import { ReceiptStore } from '@relay/receipts/receipt-store';
import {
  ChatThreadState,
  ChatType,
  ColumnConversation,
  ColumnScroll,
  MessagePaging,
  MessageStatusDisplay,
  MessageWindow,
  PhoneHistory,
  Presence,
  ReadReceipts,
  UnreadDivider,
} from '.';

const FEATURES = [
  ChatThreadState,
  ColumnConversation,
  Presence,
  MessageWindow,
  ColumnScroll,
  UnreadDivider,
  ReadReceipts,
  MessagePaging,
  PhoneHistory,
  MessageStatusDisplay,
];

const fromAna = (number: number, fields?: Partial<RelayJson>) =>
  testMessage(number, { conversationRefId: 'ana', fromLinkId: 'ana', ...fields });

/** The features of a column that shows the chat with Ana, over the real services; nothing is connected. */
async function openColumn(messages: RelayJson[] = []) {
  TestBed.configureTestingModule({
    providers: [provideTestDatabase(), provideHttpClient(), provideHttpClientTesting(), directoryProviders, FEATURES],
  });
  const users = TestBed.inject(UserState);
  const conversations = TestBed.inject(ConversationListModel);
  for (const [id, linkId] of [
    ['desk', 'me'],
    ['ana', 'ana'],
    ['ana-desk', 'ana'],
    ['ben', 'ben'],
  ]) {
    users.setOrUpdateUserInState(id, getUserInformationFromUserObject({ id, linkId, fullName: linkId }));
  }
  users.setCurrentUserId('desk');
  users.setCurrentUserLinkId('me');
  setBrowserWindow('focus');
  const conversation = conversations.addOrUpdate({ id: 'ana', type: 'oneToOne' });
  TestBed.inject(ChatThreadInfoList).add({ conversation });
  const state = TestBed.inject(ChatThreadState);
  state.chatType.set(ChatType.conversation);
  state.shownConversation.set(conversation);
  for (const message of messages) await TestBed.inject(DbOperationService).messageTable.save(message);
  for (const feature of FEATURES) TestBed.inject<unknown>(feature);
  vi.spyOn(TestBed.inject(ColumnScroll), 'showsBubbleOf').mockReturnValue(true);
  await TestBed.inject(MessagePaging).clearChatsAndLoadNewestMessages();
  TestBed.inject(MessagePaging).completeInitialLoad();
  const upstream = vi.spyOn(TestBed.inject(MqttConnectorService), 'publishToRelayUpstream').mockReturnValue();
  return { state, conversation, upstream, payloads: TestBed.inject(PayloadProcessorService) };
}

const useFakeClock = () => vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });

afterEach(() => {
  vi.useRealTimers();
  localStorage.clear();
});

describe('ReadReceipts', () => {
  it('leaves a message that was marked unread so until it has left the screen, or another is marked', async () => {
    const [first, second] = [fromAna(1), fromAna(2)];
    const { state } = await openColumn([first, second]);
    const markElsewhere = vi.spyOn(TestBed.inject(MqttConnectorService), 'publishUnreadMark').mockResolvedValue(true);
    const receipts = TestBed.inject(ReadReceipts);
    // The column also looks at the screen by itself, so both are on it from the start.
    const screen = vi.spyOn(TestBed.inject(ColumnScroll), 'rowsInView').mockReturnValue([first, second]);
    const unreadAfterSeeing = (...inView: RelayJson[]) => {
      screen.mockReturnValue(inView);
      receipts.publishViewportMessages();
      return [...TestBed.inject(MessageInfoService).getSelfUnreadMessages('ana')];
    };

    await receipts.markAsUnreadMessage(first);
    expect(unreadAfterSeeing(first, second)).toEqual(['m001']);
    await vi.waitFor(() => expect(markElsewhere.mock.calls.map(([{ messageId }]) => messageId)).toEqual(['m001']));

    await receipts.markAsUnreadMessage(second);
    expect([unreadAfterSeeing(first, second), state.unreadMessageDividerId()]).toEqual([['m002'], 'm002']);
    expect(unreadAfterSeeing(first)).toEqual(['m002']);

    TestBed.inject(ChatThreadInfoList).addFocusToColumn('');
    expect(unreadAfterSeeing(second)).toEqual(['m002']);
    TestBed.inject(ChatThreadInfoList).addFocusToColumn('ana');
    expect(unreadAfterSeeing(second)).toEqual([]);
  });

  it('leaves a mark from another device alone, however long the store takes to write it down', async () => {
    const message = fromAna(1);
    await openColumn([message]);
    const messageInfo = TestBed.inject(MessageInfoService);
    vi.spyOn(TestBed.inject(ColumnScroll), 'rowsInView').mockReturnValue([message]);
    vi.spyOn(TestBed.inject(ReceiptStore), 'write').mockImplementationOnce(() =>
      Promise.resolve(TestBed.inject(ReadReceipts).publishViewportMessages()),
    );
    await messageInfo.markAsUnreadMessage(message.messageId);
    expect(messageInfo.getUnreadCount('ana')).toBe(1);
  });

  it('reads what was marked as unread elsewhere when the person comes to it, also where it has never left the screen', async () => {
    const message = fromAna(1);
    await openColumn([message]);
    const messageInfo = TestBed.inject(MessageInfoService);
    const receipts = TestBed.inject(ReadReceipts);
    vi.spyOn(TestBed.inject(ColumnScroll), 'rowsInView').mockReturnValue([message]);
    const columns = TestBed.inject(ChatThreadInfoList);
    const absences: [() => void, () => void][] = [
      [() => setBrowserWindow('blur'), () => setBrowserWindow('focus')],
      [() => columns.addFocusToColumn(''), () => columns.addFocusToColumn('ana')],
    ];
    for (const [leave, comeBack] of absences) {
      leave();
      await messageInfo.markAsUnreadMessage(message.messageId);
      comeBack();
      receipts.publishViewportMessages();
      expect(messageInfo.getUnreadCount('ana')).toBe(0);
    }

    await receipts.markAsUnreadMessage(message);
    receipts.publishViewportMessages();
    expect(messageInfo.getUnreadCount('ana')).toBe(1);
  });

  it('counts what passes through the column, but not what was held up on its way and stands above the screen', async () => {
    await openColumn([fromAna(1), fromAna(2), fromAna(3)]);
    const [heldUp, shown, passing] = TestBed.inject(MessageWindow).messages();
    const messageInfo = TestBed.inject(MessageInfoService);
    const receipts = TestBed.inject(ReadReceipts);
    const scroll = TestBed.inject(ColumnScroll);
    vi.spyOn(scroll, 'rowsInView').mockReturnValue([shown]);
    vi.spyOn(scroll, 'distances').mockReturnValue({ toTop: 100, toBottom: 0 });
    for (const message of [heldUp, passing]) {
      receipts.countAsSeen(message);
      await messageInfo.receivedHere(message);
    }
    receipts.publishViewportMessages();
    expect([...messageInfo.getSelfUnreadMessages('ana')]).toEqual(['m001']);
  });

  it('looks anew at an edit of what was read on another device', async () => {
    const [passed, marked] = [fromAna(1), fromAna(2)];
    await openColumn([passed, marked]);
    const messageInfo = TestBed.inject(MessageInfoService);
    const receipts = TestBed.inject(ReadReceipts);
    const scroll = TestBed.inject(ColumnScroll);
    vi.spyOn(scroll, 'rowsInView').mockReturnValue([marked]);
    vi.spyOn(scroll, 'distances').mockReturnValue({ toTop: 100, toBottom: 0 });
    receipts.countAsSeen(passed);
    await receipts.markAsUnreadMessage(marked);
    for (const message of [passed, marked]) await messageInfo.publishMessageReadAck(message, true);
    receipts.publishViewportMessages();

    for (const message of [passed, marked]) {
      await messageInfo.resetMsgStatusForEditedAndDeletedMsg({ ...message, quoteJson: { quoteType: QuoteType.edited } });
      await messageInfo.receivedHere(message);
    }
    receipts.publishViewportMessages();
    expect([...messageInfo.getSelfUnreadMessages('ana')]).toEqual(['m001']);
  });

  it('counts what came in a heap once nothing more comes', async () => {
    const message = fromAna(1);
    await openColumn([message]);
    const messageInfo = TestBed.inject(MessageInfoService);
    const receipts = TestBed.inject(ReadReceipts);
    vi.spyOn(TestBed.inject(ColumnScroll), 'rowsInView').mockReturnValue([message]);
    receipts.waitForOthers();
    await messageInfo.receivedHere(message);
    receipts.publishViewportMessages();
    expect(messageInfo.getUnreadCount('ana')).toBe(1);
    await vi.waitFor(() => expect(messageInfo.getUnreadCount('ana')).toBe(0), 45_000);
  });
});

describe('ColumnConversation', () => {
  it('learns from a stored page that the user has written here', async () => {
    const { state } = await openColumn([fromAna(1), fromAna(2, { from: 'me', fromLinkId: 'me' })]);
    expect(state.isExistSelfMsg()).toBe(true);
  });
});

describe('UnreadDivider', () => {
  it('leads to the first message of those that came in, also when the next one shows no more than its sender', async () => {
    const missed = [fromAna(1), fromAna(2)];
    await openColumn(missed);
    for (const message of missed) await TestBed.inject(MessageInfoService).receivedHere(message);
    const scroll = TestBed.inject(ColumnScroll);
    vi.spyOn(scroll, 'rowsInView').mockReturnValue(missed);
    vi.spyOn(scroll, 'showsBubbleOf').mockImplementation((id) => id === 'm001');
    expect(TestBed.inject(UnreadDivider).firstUnreadSince('m001')).toBe('m001');
  });
});

describe('MessageStatusDisplay', () => {
  it('asks once more for fresh counts from before the channel began to deliver, also of a message that shows later', async () => {
    await openColumn();
    const display = TestBed.inject(MessageStatusDisplay);
    const message = fromAna(1);
    const asks = () => {
      void display.syncServerACKForMessage([message]);
      return TestBed.inject(HttpTestingController).match(({ url }) => url.endsWith('/ack-count')).length;
    };
    await TestBed.inject(MessageInfoService).processMessageACK(
      { message_id: message.messageId, read: 0, delivered: 0 },
      'ana',
      message,
    );
    expect(asks()).toBe(0);
    TestBed.inject(CentrifugalService).subscribed$.next('ana');
    expect([asks(), asks()]).toEqual([1, 0]);
  });
});

describe('PhoneHistory', () => {
  async function askPhone(held = [fromAna(100)]) {
    const { conversation, upstream, payloads } = await openColumn(held);
    const history = TestBed.inject(PhoneHistory);
    const queries = () =>
      upstream.mock.calls.map(([content]) => content).filter(({ messageType }) => messageType === RelayMessageType.query);
    const answer = (records: RelayJson[], fields?: Partial<HistoryAnswer>) =>
      payloads.messageResponsePayload$.next({
        messageType: RelayMessageType.response,
        messageId: queries().at(-1)?.messageId,
        payloads: records,
        itemCount: records.length,
        oldestId: records.at(-1)?.messageId ?? '',
        ...fields,
      });
    history.onLoadMessage();
    return { conversation, history, answer, askedAfter: () => queries().map(({ lastMessageId }) => lastMessageId) };
  }
  /** Until the column asks no more. */
  async function answerFrom(onPhone: RelayJson[], { upstream, payloads }: Awaited<ReturnType<typeof openColumn>>) {
    const history = TestBed.inject(PhoneHistory);
    const lastQuery = () => upstream.mock.calls.at(-1)![0];
    while (history.isPaginationFromMobileCallActive()) {
      const { messageId, lastMessageId } = lastQuery();
      const end = lastMessageId ? onPhone.findIndex((message) => message.messageId === lastMessageId) : onPhone.length;
      const page = onPhone.slice(Math.max(0, end - 25), end).reverse();
      payloads.messageResponsePayload$.next({
        messageType: RelayMessageType.response,
        messageId,
        lastMessageId,
        payloads: page,
        itemCount: page.length,
        oldestId: page.at(-1)?.messageId ?? '',
      });
      await expect.poll(() => history.isPaginationFromMobileCallActive() && lastQuery().messageId === messageId).toBe(false);
    }
  }
  const shown = () =>
    TestBed.inject(MessageWindow)
      .messages()
      .map(({ sequenceId }) => sequenceId);

  it('shows a message whose id somebody else has taken for an edit while it was not stored here', async () => {
    const { answer } = await askPhone();
    const genuine = fromAna(1, { from: 'me', fromLinkId: 'me' });
    const { messageTable } = TestBed.inject(DbOperationService);
    await messageTable.save({ ...fromAna(1), msg: 'Forged', modifyAt: genuine.modifyAt + 1 });
    answer([genuine]);
    await expect.poll(() => TestBed.inject(MessageWindow).oldest()).toMatchObject({ fromLinkId: 'me', msg: genuine.msg });
  });

  it('takes nothing that was deleted while the question waited for the phone, unless that was somebody without the right', async () => {
    const { answer } = await askPhone();
    TestBed.inject(RecentDeletions).remember('m099', 'ana');
    TestBed.inject(RecentDeletions).remember('m098', 'ben');
    answer([fromAna(99), fromAna(98)]);
    await expect.poll(shown).toEqual([98, 100]);
  });

  it('asks on while a full page holds little for the main line, and ends at a short one', async () => {
    const { conversation, history, answer, askedAfter } = await askPhone();
    answer(Array.from({ length: 25 }, (_, index) => fromAna(99 - index, index < 2 ? {} : { threadId: 'm001' })));
    await expect.poll(askedAfter).toEqual(['m100', 'm075']);
    answer([fromAna(2), fromAna(1)]);
    await expect.poll(() => [shown(), history.isPaginationFromMobileCallActive()]).toEqual([[1, 2, 98, 99, 100], false]);
    expect([conversation.oldestMsgSyncCompleted, conversation.isThreadExist]).toEqual([true, true]);
  });

  it("puts what is older above the line about one's return to a group, though that came first", async () => {
    const line = fromAna(99, { from: '', isEntry: true });
    const { answer } = await askPhone([line, fromAna(100)]);
    answer([{ ...line, orderId: orderIdBehind(line, fromAna(98)) }, fromAna(98), fromAna(97)]);
    await expect.poll(shown).toEqual([97, 98, 99, 100]);
  });

  it('reaches what lies before a page that cannot be read, and around a message that cannot be stored', async () => {
    const { answer, askedAfter } = await askPhone();
    for (const asked of [
      ['m100', 'm100'],
      ['m100', 'm100', 'm075'],
    ]) {
      answer([], { lastMessageId: 'm100', itemCount: 25, oldestId: 'm075' });
      await expect.poll(askedAfter).toEqual(asked);
    }
    TestBed.inject(TestDatabase).failsWhen = ({ payload }) => JSON.stringify(payload ?? '').includes('Unfit');
    answer([fromAna(74), fromAna(73, { msg: 'Unfit' }), fromAna(72)]);
    await expect.poll(shown).toEqual([72, 74, 100]);
  });

  it('asks from a message that the phone knows, and shows nothing older than the held history until it joins on', async () => {
    const island = { hasGapAfter: true, quoteJson: { quoteType: QuoteType.edited } };
    const unknown = [
      fromAna(98, { from: '', msg: 'You blocked Ana' }),
      fromAna(99, { quoteJson: { quoteType: QuoteType.deleted } }),
    ];
    const { answer, askedAfter } = await askPhone([fromAna(50, island), ...unknown, fromAna(100)]);
    expect([shown(), askedAfter()]).toEqual([[98, 99, 100], ['m100']]);
    answer(Array.from({ length: 25 }, (_, index) => fromAna(97 - index)));
    await expect.poll(() => shown().slice(0, 2)).toEqual([73, 74]);
    TestBed.inject(PhoneHistory).onLoadMessage();
    answer(Array.from({ length: 25 }, (_, index) => fromAna(72 - index)));
    await expect.poll(() => shown().slice(0, 4)).toEqual([48, 49, 50, 51]);
  });

  it.each([1, 2, 3, 4])(
    'shows no gap and reaches every message, whichever old ones were edited or held up on the first day (%i)',
    async (seed) => {
      const column = await openColumn();
      const { conversation, upstream } = column;
      const [history, paging] = [TestBed.inject(PhoneHistory), TestBed.inject(MessagePaging)];
      const [list, { messageTable }] = [TestBed.inject(ConversationService), TestBed.inject(DbOperationService)];
      const lastQuery = () =>
        upstream.mock.calls.map(([content]) => content).findLast(({ messageType }) => messageType === RelayMessageType.query)!;
      await messageTable.noteHeldSince();
      const signIn = Date.now();
      const onPhone = Array.from({ length: 80 }, (_, index) =>
        fromAna(index + 1, { createAt: signIn + (index - 75) * 3_600_000 }),
      );
      let random = seed;
      const anyOld = () => onPhone[(random = (random * 48_271) % 2_147_483_647) % 70];
      const takeIn = async (record: RelayJson) => {
        const last = conversation.lastMessageObj;
        conversation.updateLastMessageObj(await messageTable.save(storedFormOf(record, null), { last }));
      };
      const editOld = () => takeIn({ ...anyOld(), quoteJson: { quoteType: QuoteType.edited } });

      await editOld();
      await takeIn(anyOld());
      for (const message of onPhone.slice(75, 78)) await takeIn(message);
      list.publishConversationQueryToRelay();
      const answer = { messageId: lastQuery().messageId, senderId: 'desk', messageType: RelayMessageType.response };
      await list.processConversationsQueryResponse({ ...answer, payloads: [{ id: 'ana', lastMessageObj: onPhone[77] }] });
      await editOld();
      await takeIn(anyOld());
      for (const message of onPhone.slice(78)) await takeIn(message);

      while (history.mayHaveMore()) {
        await paging.clearChatsAndLoadNewestMessages();
        const numbers = shown();
        expect(numbers).toEqual(onPhone.slice(-numbers.length).map(({ sequenceId }) => sequenceId));
        history.onLoadMessage();
        await answerFrom(onPhone, column);
      }
      expect(await messageTable.getMessagesByConvRefId('ana')).toHaveLength(80);
    },
  );

  const newUnderOldId = (place: number) => fromAna(50, { sequenceId: place, createAt: place });
  it.each([
    ['a new message bears the id of an old one', [newUnderOldId(101)], fromAna(100)],
    ["such a message came before the phone's list of conversations", [newUnderOldId(99), fromAna(100)], fromAna(100)],
    ['the phone has lost what was its last message then', [fromAna(100)], fromAna(99, { messageId: 'lost', createAt: 99.5 })],
  ])('brings the whole history also when %s', async (_, held, phoneLastMessageObj) => {
    const onPhone = Array.from({ length: 100 }, (__, index) => fromAna(index + 1));
    const column = await openColumn(held);
    Object.assign(column.conversation, { phoneLastMessageObj });
    const history = TestBed.inject(PhoneHistory);
    while (history.mayHaveMore()) {
      history.onLoadMessage();
      await answerFrom(onPhone, column);
    }
    expect(await TestBed.inject(DbOperationService).messageTable.getMessagesByConvRefId('ana')).toHaveLength(100);
  });

  it('believes "not found" only of its own query, and only when the phone knows none of the rows', async () => {
    const { history, answer, askedAfter } = await askPhone([96, 97, 98, 99, 100].map((id) => fromAna(id)));
    answer([], { responseStatus: 'NOT_FOUND', messageId: 'of another column', lastMessageId: '' });
    for (const lastMessageId of ['m096', 'm098', '']) {
      expect([history.isOnlyOnPhone(), askedAfter().at(-1)]).toEqual([false, lastMessageId]);
      answer([], { responseStatus: 'NOT_FOUND', lastMessageId });
      await expect.poll(() => history.isOnlyOnPhone() || askedAfter().at(-1) !== lastMessageId).toBe(true);
    }
    expect(history.isOnlyOnPhone()).toBe(true);
  });
});

describe('ColumnConversation', () => {
  it('knows of threads and notes from the first one on, also while it is open', async () => {
    const { conversation } = await openColumn([fromAna(1)]);
    expect(conversation.isThreadExist).toBeFalsy();
    await TestBed.inject(DbOperationService).messageTable.save(fromAna(2, { contentType: MessageContentType.note }));
    expect(conversation.isThreadExist).toBe(true);
  });
});

describe('Presence', () => {
  it("shows the peer online for 35 s after any of their devices' last sign", async () => {
    const { payloads } = await openColumn();
    const presence = TestBed.inject(Presence);
    useFakeClock();
    const now = Date.now();
    for (const [fromUser, lastSeen] of [
      ['ana-desk', now - 5000],
      ['ana', now - 90_000],
      ['ben', now],
    ] as const) {
      payloads.statusPayload$.next({ fromUser, status: { lastSeen } });
    }
    await vi.advanceTimersByTimeAsync(29_999);
    expect([presence.isOnline(), presence.lastSeen()]).toEqual([true, now - 5000]);
    await vi.advanceTimersByTimeAsync(1);
    expect(presence.isOnline()).toBe(false);
  });

  it('shows as online who goes on saying so, also when the clock here is ahead', async () => {
    const { payloads } = await openColumn();
    const presence = TestBed.inject(Presence);
    useFakeClock();
    const isOnlineAfter = async (lastSeen: number) => {
      payloads.statusPayload$.next({ fromUser: 'ana-desk', status: { lastSeen } });
      await vi.advanceTimersByTimeAsync(30_000);
      return presence.isOnline();
    };
    const behind = Date.now() - 90_000;
    expect([await isOnlineAfter(behind), await isOnlineAfter(behind + 30_000)]).toEqual([false, true]);
  });

  it('shows who types in this very column, until their notices pause or their message comes', async () => {
    const { payloads } = await openColumn();
    const presence = TestBed.inject(Presence);
    useFakeClock();
    const nameAfter = async (wait: number, fields?: Partial<TypingPayload>) => {
      const notice = { messageId: '', groupId: '', messageThreadId: null, from: 'ana-desk', fromLinkId: 'ana', ...fields };
      if (fields) payloads.typingPayload$.next({ ...notice, encryptionMode: 'plain', type: MessagePayloadType.typing });
      await vi.advanceTimersByTimeAsync(wait);
      return presence.typingName();
    };
    for (const elsewhere of [{ groupId: 'club' }, { messageThreadId: 'm001' }, { from: 'ben', fromLinkId: 'ben' }]) {
      expect(await nameAfter(1, elsewhere)).toBe('');
    }
    expect([await nameAfter(1000, {}), await nameAfter(1000, {}), await nameAfter(500)]).toEqual(['ana', 'ana', '']);
    expect(await nameAfter(1, {})).toBe('ana');
    await TestBed.inject(DbOperationService).messageTable.save(fromAna(1));
    expect(presence.typingName()).toBe('');
  });
});
