import { TestBed } from '@angular/core/testing';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { MessageContentType, MessageLayout, QuoteType, type RelayJson } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { UserState } from '@core/state/user-state';
import { setBrowserWindow } from '@core/device/stored-keys';
import { DbOperationService } from '@db/db-operation.service';
import { toStoredMessage } from '@db/worker/message-places';
import { testMessage } from '@db/testing/rows';
import { provideTestDatabase } from '@db/testing/test-database';
import { PreferenceDirectory } from '@relay/directory';
import { InboxQueue } from '@relay/encryption/inbox-queue';
import { BehaviorSubject } from 'rxjs';
import { ChatThreadState } from '../chat-thread-state';
import { ChatType } from '../column-ids';
import { ReadReceipts } from '../receipts/read-receipts';
import { UnreadDivider } from '../receipts/unread-divider';
import { ColumnScroll } from '../window/column-scroll';
import { MessageWindow } from '../window/message-window';
import { ChangeQueue } from './change-queue';
import { LatestMessages } from './latest-messages';
import { MessagePaging } from './message-paging';

const range = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, index) => from + index);

const sentNow = () => ({ fromLinkId: 'me', createAt: Date.now() });

/** A column's window over a store that holds the messages 1 to `count`. */
async function columnOver(count: number) {
  TestBed.configureTestingModule({
    providers: [
      provideTestDatabase(),
      ChatThreadState,
      MessageWindow,
      ColumnScroll,
      MessagePaging,
      LatestMessages,
      ChangeQueue,
      { provide: InboxQueue, useValue: { isCatchingUp$: new BehaviorSubject(false) } },
      { provide: PreferenceDirectory, useValue: {} },
      { provide: ReadReceipts, useValue: { countAsSeen: () => undefined, waitForOthers: () => undefined } },
      { provide: UnreadDivider, useValue: { firstUnreadOffScreen: () => null } },
    ],
  });
  const [state, window] = [TestBed.inject(ChatThreadState), TestBed.inject(MessageWindow)];
  const [paging, queue] = [TestBed.inject(MessagePaging), TestBed.inject(ChangeQueue)];
  const { messageTable } = TestBed.inject(DbOperationService);
  TestBed.inject(UserState).setCurrentUserLinkId('me');
  setBrowserWindow('focus');
  await messageTable.bulkPut(range(1, count).map((number) => toStoredMessage(testMessage(number))));

  const show = (id: string) => {
    state.chatType.set(ChatType.conversation);
    state.shownConversation.set(TestBed.inject(ConversationListModel).addOrUpdate({ id, type: 'oneToOne' }));
    queue.hold();
    paging.reset();
    window.clear();
    return paging.clearChatsAndLoadNewestMessages();
  };
  return {
    state,
    window,
    paging,
    queue,
    show,
    open: () => show('chat').then(() => queue.start()),
    save: (number: number, fields?: Partial<RelayJson>) => messageTable.save(testMessage(number, fields)),
    shown: () => window.messages().map(({ sequenceId }) => sequenceId),
    textOf: (number: number) => window.findLoadedMessageById(testMessage(number).messageId)?.msg,
  };
}

describe('the window of a column', () => {
  afterEach(() => localStorage.clear());

  it('pages to the oldest message and back, unbroken and bounded', async () => {
    const { state, paging, open, shown } = await columnOver(150);
    const expectUnbroken = () => {
      expect(shown()).toEqual(range(shown()[0], shown().at(-1)!));
      expect(shown().length).toBeLessThan(100);
    };
    await open();
    expect(shown()).toEqual(range(126, 150));
    while (!state.isOldestMsgLoadedFromDb()) await paging.paginatePrevMessageFromDb().then(expectUnbroken);
    expect([shown()[0], state.newestMessageLoaded()]).toEqual([1, false]);
    while (!state.newestMessageLoaded()) await paging.paginateNextMessageFromDb().then(expectUnbroken);
    expect([shown().at(-1), state.isOldestMsgLoadedFromDb()]).toEqual([150, false]);
  });

  it("pages a thread's replies under its root, past any number of attachments", async () => {
    const { state, paging, open, save, shown } = await columnOver(1);
    await open();
    const isReply = (number: number) => number < 30 || number > 90;
    await Promise.all(
      range(2, 92).map((number) => save(number, { threadId: 'm001', ...(!isReply(number) && { layout: MessageLayout.note }) })),
    );
    state.chatType.set(ChatType.thread);
    state.currentThreadRootMessage.set(testMessage(1));
    await paging.clearChatsAndLoadNewestMessages();
    await paging.paginatePrevMessageFromDb();
    expect([shown(), state.isOldestMsgLoadedFromDb()]).toEqual([range(2, 92).filter(isReply), true]);
  });

  it("follows a thread's root and attachments beside its replies, and shows those within the window among them on request", async () => {
    const { state, window, paging, open, save, shown, textOf } = await columnOver(1);
    await open();
    const attachment = { threadId: 'm001', layout: MessageLayout.note };
    await Promise.all(range(2, 40).map((number) => save(number, [3, 30].includes(number) ? attachment : { threadId: 'm001' })));
    await save(41, { ...attachment, threadId: 'm002' });
    const entered: number[] = [];
    window.entered$.subscribe((messages) => entered.push(...messages.map(({ sequenceId }) => sequenceId)));
    const attached = () => window.attachmentMessages().map((row) => row().sequenceId);

    state.chatType.set(ChatType.thread);
    state.currentThreadRootMessage.set(testMessage(1, { msg: 'An old copy' }));
    await window.ensureThreadAttachmentsHydrated();
    await paging.clearChatsAndLoadNewestMessages();
    expect([textOf(1), attached(), shown().includes(30)]).toEqual([testMessage(1).msg, [3, 30], false]);
    state.showThreadAttachmentsInReplies.set(true);
    expect(shown()).toEqual(range(15, 40));

    await save(1, { msg: 'Changed' });
    await save(42, attachment);
    await save(30, { ...attachment, quoteJson: { quoteType: QuoteType.deleted }, modifyAt: Date.now() });
    await expect.poll(() => [textOf(1), attached()]).toEqual(['Changed', [3, 42]]);
    await paging.paginatePrevMessageFromDb();
    expect(shown()).toEqual(range(2, 42).filter((number) => number !== 30 && number !== 41));
    // Whoever fetches a message's files on its entering changes it by doing so.
    expect(entered.filter((number) => number === 1)).toEqual([1]);
  });

  it("leaves a reader who has scrolled on in peace when the phone's answer opens the upper end of a full window", async () => {
    const { state, paging, open, shown } = await columnOver(100);
    await open();
    while (shown().length < 75) await paging.paginatePrevMessageFromDb();
    const distances = vi.spyOn(TestBed.inject(ColumnScroll), 'distances').mockReturnValue({ toTop: 2000, toBottom: 0 });
    const answer = () => {
      state.isOldestMsgLoadedFromDb.set(true);
      return paging.showNewlyStoredOlder();
    };
    await answer();
    expect([shown(), state.isOldestMsgLoadedFromDb()]).toEqual([range(26, 100), false]);
    distances.mockReturnValue({ toTop: 0, toBottom: 2000 });
    await answer();
    expect(shown()[0]).toBe(1);
  });

  it('lets nothing count as read at once while late changes come in, those of shown messages among them', async () => {
    const { paging, open, save } = await columnOver(30);
    await open();
    const wait = vi.spyOn(TestBed.inject(ReadReceipts), 'waitForOthers');
    TestBed.inject(InboxQueue).isCatchingUp$.next(true);
    await save(29, { isEdited: true });
    await paging.idle();
    expect(wait).toHaveBeenCalled();
  });

  it('drops the page of a conversation that it has left', async () => {
    const { show, save, shown } = await columnOver(30);
    await save(500, { conversationRefId: 'other' });
    const outcomes = await Promise.all([show('chat'), show('other')]);
    expect([outcomes, shown()]).toEqual([[false, true], [500]]);
  });

  it('takes in what was stored while the first page was read, and only what belongs in its list', async () => {
    const { queue, show, save, shown } = await columnOver(3);
    await Promise.all([
      show('chat'),
      save(4),
      save(5, { conversationRefId: 'other' }),
      save(6, { threadId: 'm001' }),
      save(7, { threadId: 'm001', layout: MessageLayout.note }),
      save(8, { contentType: MessageContentType.reaction }),
      save(9, { threadId: 'm009' }),
      save(10),
    ]);
    TestBed.inject(DataShareService).singleMessageDelete$.next('m010');
    queue.start();
    expect(shown()).toEqual([1, 2, 3, 4, 9]);
  });

  it('applies changes in place, and lets none outside the window open a gap', async () => {
    const { paging, open, save, shown, textOf } = await columnOver(100);
    await open();
    await paging.loadMessageWithPageFromDB(toStoredMessage(testMessage(50)));
    const edit = { msg: 'Changed', modifyAt: 1000, fromLinkId: 'me', quoteJson: { quoteType: QuoteType.edited } };
    await Promise.all([save(3, edit), save(51, edit), save(99, edit), save(101)]);
    expect([shown(), textOf(51)]).toEqual([range(36, 64), 'Changed']);

    await save(102, sentNow());
    await expect.poll(shown).toEqual(range(78, 102));
  });

  it('shows what arrives while the page to its end is under way', async () => {
    const { paging, open, save, shown } = await columnOver(60);
    await open();
    await paging.loadMessageWithPageFromDB(toStoredMessage(testMessage(30)));
    await Promise.all([paging.paginateNextMessageFromDb(), save(61)]);
    await expect.poll(shown).toEqual(range(16, 61));
  });

  it('stays with the reader when an own message that was sent before changes, as by the end of its upload', async () => {
    const { paging, open, save, shown } = await columnOver(100);
    await open();
    const sent = sentNow();
    await save(101, { ...sent, uploadStatus: 'pending' });
    await paging.loadMessageWithPageFromDB(toStoredMessage(testMessage(50)));
    await save(101, { ...sent, uploadStatus: 'completed' });
    await save(99, { fromLinkId: 'me', isThumbExists: true });
    await paging.idle();
    expect(shown()).toEqual(range(36, 64));
  });

  it('brings no message back that was deleted while its page was under way', async () => {
    const { paging, open, shown } = await columnOver(50);
    await open();
    const loading = paging.paginatePrevMessageFromDb();
    TestBed.inject(DataShareService).singleMessageDelete$.next('m003');
    await loading;
    expect(shown()).toEqual(range(1, 50).filter((number) => number !== 3));
  });

  it.each([
    ['follows a flood while it is watched', 'focus', 200],
    ['leaves the rest of a flood in the store while it is not', 'blur', 75],
  ] as const)('%s', async (_, focus, last) => {
    const { state, open, save, shown } = await columnOver(0);
    await open();
    setBrowserWindow(focus);
    await Promise.all(range(1, 200).map((number) => save(number)));
    expect(shown()).toEqual(range(shown()[0], last));
    expect(shown().length).toBeLessThanOrEqual(75);
    expect(state.newestMessageLoaded()).toBe(last === 200);
  });
});
