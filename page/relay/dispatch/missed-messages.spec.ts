import { HttpErrorResponse } from '@angular/common/http';
import {
  EventType,
  MessageContentType,
  orderIdBehind,
  QueryType,
  QuoteType,
  type RelayJson,
  RelayMessageType,
  type RelayPayload,
} from '@core/records';
import { TestDatabase } from '@db/testing/test-database';
import { PingPongService } from '../connection/ping-pong.service';
import { Directory } from '../directory';
import { InboxJournal } from '../encryption/inbox-journal';
import { SealedRows } from '../encryption/sealed-rows';
import { SystemMessages } from '../events/system-messages';
import { updateMessageAfterSyncFromMobile } from '../incoming/stored-form';
import { eventually, TestDesktop } from '../incoming/testing/test-desktop';
import { NotificationSources } from '../notifications/notification-sources';
import { OutgoingMessages } from '../outgoing/outgoing-messages';
import { MissedMessages } from './missed-messages';

describe('a message that no key in use proves', () => {
  let desk: TestDesktop;
  beforeEach(async () => (desk = await TestDesktop.start()));

  const fromGoneDesktop = (fields: Partial<RelayJson> = {}) => desk.message({ from: 'gone-desk', fromLinkId: 'ben', ...fields });
  const queries = () =>
    desk.connector.publishToRelayUpstream.mock.calls
      .map(([query]) => query)
      .filter(({ messageType }) => messageType === RelayMessageType.query);
  const missed = () =>
    desk
      .get(SealedRows)
      .ids()
      .filter((id) => id.startsWith('missed_'));

  /** Tells whether what comes now counts as written while nobody could watch. */
  function followBacklog(): () => boolean {
    let isBacklog = false;
    desk.get(InboxJournal).backlog$.subscribe((handedOver) => {
      isBacklog = true;
      void handedOver.then(() => (isBacklog = false));
    });
    return () => isBacklog;
  }

  async function answer(count: number, ...payloads: RelayJson[]): Promise<void> {
    await eventually(() => expect(queries()).toHaveLength(count));
    await answerTo(queries()[count - 1], ...payloads);
  }

  async function answerTo({ messageId, lastMessageId }: Partial<RelayPayload>, ...payloads: RelayJson[]): Promise<void> {
    const query = { messageId, lastMessageId, senderId: 'ana-desk', conversationRefId: 'ben' };
    await desk.fromPhone({ messageType: RelayMessageType.response, queryType: QueryType.message, ...query, payloads });
  }

  it('is taken when the phone holds it, however much has come since; a forged one stays out', async () => {
    await desk.receive(desk.message({ msg: 'Before' }));
    await desk.get(OutgoingMessages).sendText(desk.conversation('ben')!, 'Written while the old ones still arrive');
    await desk
      .get(SystemMessages)
      .write({ type: EventType.userPreferenceUpdate, data: {} }, ['You unblocked Ben'], { conversationId: 'ben' });
    const [honest, forged] = [fromGoneDesktop({ msg: 'Honest' }), fromGoneDesktop({ msg: 'Forged' })];
    await desk.receive(honest, forged);
    const since = Array.from({ length: 25 }, () => desk.message({ msg: 'Since' }));
    await desk.receive(...since);
    expect(missed()).toHaveLength(2);

    // One that can't be read makes no last page of a full one.
    await answer(1, ...since.toReversed().with(3, {} as RelayJson));
    await answer(2, { ...honest, readUsers: '["ana"]' });
    await answer(3);
    await eventually(() => expect(missed()).toEqual([]));
    expect(queries()[1].lastMessageId).toBe(since[0].messageId);
    expect((await desk.texts('ben')).slice(0, 3)).toEqual(['Before', 'You unblocked Ben', 'Honest']);
    expect(desk.info.isReadByMe(honest.messageId)).toBe(true);
  });

  it('makes no noise when it is a reaction: nobody tells whether that has been seen', async () => {
    const heard: string[] = [];
    desk.get(NotificationSources).notificationPayload$.subscribe(({ messageId }) => heard.push(messageId));
    const message = fromGoneDesktop();
    const quoteJson = JSON.stringify({ quoteType: QuoteType.replied, sourceMessageId: message.messageId });
    const reaction = fromGoneDesktop({ contentType: MessageContentType.reaction, msg: '👍', quoteJson });
    desk.get(MissedMessages).fetchSince('ben', false, 0);
    await answer(1, reaction, message);
    await eventually(() => expect(missed()).toEqual([]));
    expect([heard, desk.conversation('ben')?.lastMessageId]).toEqual([[message.messageId], reaction.messageId]);
  });

  it('comes oldest first, as what nobody could watch come, and the lines written here meanwhile stand where the phone has them', async () => {
    const [line, ...texts] = Array.from({ length: 31 }, (_, index) => desk.message({ msg: `Text ${index}` }));
    const event = { id: line.messageId, type: EventType.userPreferenceUpdate, data: {} };
    await desk.get(SystemMessages).write(event, ['You unblocked Ben'], { conversationId: 'ben' });
    const arrivals: string[] = [];
    const isBacklog = followBacklog();
    desk.db.messageTable.onMessageDbChanges().subscribe(({ msg }) => arrivals.push(isBacklog() ? msg : `${msg}, live`));
    desk.get(MissedMessages).fetchSince('ben', false, 0);
    const atPhone = texts.toSpliced(10, 0, { ...line, from: '', fromLinkId: '', orderId: orderIdBehind(line, texts[9]) });
    await answer(1, ...atPhone.slice(6).toReversed());
    await answer(2, ...atPhone.slice(0, 6).toReversed());
    await eventually(() => expect(missed()).toEqual([]));
    const order = atPhone.map(({ from, msg }) => (from ? msg : 'You unblocked Ben'));
    expect([...new Set(arrivals)]).toEqual(order);
    expect(await desk.texts('ben')).toEqual(order);
    expect(isBacklog()).toBe(false);
  });

  it('brings its sender along when that account is gone', async () => {
    const farewell = desk.message({ from: 'gone-desk', fromLinkId: 'gone', senderName: 'Fay', msg: 'Farewell' });
    await desk.receive(farewell);
    expect(desk.conversation('gone')).toBeUndefined();
    await answer(1, farewell);
    await eventually(() =>
      expect(desk.conversation('gone')).toMatchObject({ name: 'Fay', lastMessage: 'Farewell', unreadCount: 1 }),
    );
    expect(await desk.texts('gone')).toEqual(['Farewell']);
  });

  it.each([400, 403])('is heard also where the back end says %i of its sender, who is asked about no more', async (status) => {
    vi.spyOn(desk.get(Directory), 'fetchUser').mockRejectedValue(new HttpErrorResponse({ status }));
    const honest = desk.message({ from: 'newcomer', msg: 'Honest' });
    await desk.receive(desk.message({ from: 'nobody', msg: 'Forged' }), honest);
    await answer(1);
    await answer(2, honest);
    await eventually(() =>
      expect(desk.conversation('newcomer')).toMatchObject({ lastMessage: 'Honest', awaitsPreferences: false }),
    );
    expect([missed(), desk.conversation('nobody')]).toEqual([[], undefined]);
  });

  it('holds up nobody who reads elsewhere while its sender has to be looked up', async () => {
    const isBacklog = followBacklog();
    desk.get(MissedMessages).fetchSince('cleo', false, 0);
    desk.isBackEndDown = true;
    await answer(1, desk.message({ from: 'stranger', fromLinkId: 'stranger' }));
    await eventually(() => expect(isBacklog()).toBe(false));
    expect(missed()).toHaveLength(1);
    desk.isBackEndDown = false;
    await eventually(() => expect(missed()).toEqual([]));
  });

  it('is asked for until the phone answers, whatever else that says, after each silence and at each start', async () => {
    const honest = fromGoneDesktop({ msg: 'Honest' });
    await desk.receive(honest);
    await eventually(() => expect(queries()).toHaveLength(1));
    const pingPong = desk.get(PingPongService);
    pingPong.isPongActive.next(false);
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
    for (let pong = 0; pong < 2; pong++) await desk.fromPhone({ messageType: RelayMessageType.pong });
    for (const count of [2, 3]) {
      vi.advanceTimersByTime((count - 1) * pingPong.ttl - 1);
      expect(queries()).toHaveLength(count);
      vi.advanceTimersByTime(1);
    }
    vi.useRealTimers();
    await desk.get(SealedRows).flush();
    await desk.restart();
    await answer(5, honest);
    await eventually(() => expect(missed()).toEqual([]));
    expect(await desk.texts('ben')).toEqual(['Honest']);

    await desk.restart();
    await desk.get(MissedMessages).resume();
    expect(queries()).toHaveLength(5);
  });

  it('is stored as soon as there is room for it, and the phone asked only once', async () => {
    const honest = fromGoneDesktop({ msg: 'Honest' });
    let failures = 0;
    desk.get(TestDatabase).failsWhen = ({ operationType }) => operationType === 'saveMessage' && ++failures > 0;
    await desk.receive(honest);
    await answer(1, honest);
    await eventually(() => expect(failures).toBeGreaterThan(1));
    desk.get(TestDatabase).failsWhen = () => false;
    await eventually(() => expect(missed()).toEqual([]));
    expect([await desk.texts('ben'), queries().length]).toEqual([['Honest'], 1]);
  });

  it('leaves no question for the next start when it is garbage, or comes again and again', async () => {
    const forged = fromGoneDesktop();
    await desk.receive(forged, forged, forged, forged);
    await desk.get(MissedMessages).fetch({ msg: 'No record at all' } as RelayJson);
    await answer(1);
    await eventually(() => expect(missed()).toEqual([]));
    expect([queries().length, desk.db.holdings().hasMissedMessages]).toEqual([1, undefined]);
  });

  it('in a chat that nobody knows is asked for when the one before has its answer, since thousands can be made up', async () => {
    await desk.receive(desk.message());
    const madeUp = ['x', 'y', 'z'].map((fromLinkId) => fromGoneDesktop({ fromLinkId }));
    for (const record of [...madeUp, fromGoneDesktop()]) await desk.get(MissedMessages).fetch(record);
    await desk.get(SealedRows).flush();
    expect(queries().map(({ conversationRefId }) => conversationRefId)).toEqual(['x', 'ben']);
    for (const query of queries()) await answerTo(query);
    await answer(3);
    await answer(4);
    await eventually(() => expect(missed()).toEqual([]));
  });

  it('does not have the phone send its whole history for the garbage of somebody who writes "in 1970"', async () => {
    await desk.receive(desk.message({ createAt: 0 }));
    desk.connector.publishToRelayUpstream.mockImplementation(({ messageType }) => {
      if (messageType !== RelayMessageType.query || queries().length > 100) return;
      void answer(queries().length, ...Array.from({ length: 25 }, () => desk.message()));
    });
    await desk.receive(fromGoneDesktop());
    await eventually(() => expect(queries()).toHaveLength(20));
    await eventually(() => expect(missed()).toEqual([]));
    expect(queries()).toHaveLength(20);
  });

  describe('in a chat whose history is long', () => {
    const atPhone: RelayJson[] = [];
    beforeEach(() => {
      atPhone.splice(0);
      desk.connector.publishToRelayUpstream.mockImplementation((query) => {
        const { lastMessageId } = query;
        const end = lastMessageId ? atPhone.findIndex(({ messageId }) => messageId === lastMessageId) : atPhone.length;
        const page = atPhone.slice(0, Math.max(0, end)).slice(-25);
        if (query.messageType === RelayMessageType.query) void answerTo(query, ...page.toReversed());
      });
    });

    it('is one of thirty that all come, each as a new one', async () => {
      atPhone.push(...Array.from({ length: 30 }, () => fromGoneDesktop()));
      await desk.receive(...atPhone);
      await eventually(() => expect(missed()).toEqual([]));
      expect([(await desk.texts('ben')).length, desk.info.getUnreadCount('ben')]).toEqual([30, 30]);
    });

    it('is one of many that come while the phone is asked for the first of them, after much that was written here', async () => {
      const store = (messages: RelayJson[]) =>
        desk.db.messageTable.bulkPut(messages.map((message) => updateMessageAfterSyncFromMobile(message)));
      const own = { from: 'ana-desk', fromLinkId: 'ana', conversationRefId: 'ben' };
      const before = Array.from({ length: 60 }, (_, index) => desk.message(index < 30 ? { conversationRefId: 'ben' } : own));
      const gone = Array.from({ length: 45 }, () => fromGoneDesktop());
      const since = Array.from({ length: 40 }, () => desk.message({ conversationRefId: 'ben' }));
      atPhone.push(...before, ...gone, ...since);
      const answerNow = desk.connector.publishToRelayUpstream.getMockImplementation()!;
      desk.connector.publishToRelayUpstream.mockReset();
      desk.get(PingPongService).isPongActive.next(false);
      await store(before);
      await desk.receive(...gone.slice(0, 15));
      desk.get(PingPongService).isPongActive.next(true);
      await eventually(() => expect(queries()).toHaveLength(1));
      await desk.receive(...gone.slice(15));
      await store(since);
      desk.connector.publishToRelayUpstream.mockImplementation(answerNow);
      answerNow(queries()[0]);
      await eventually(() => expect(missed()).toEqual([]));
      expect(await desk.texts('ben')).toEqual(atPhone.map(({ msg }) => msg));
    });

    it('is found also just behind the end of a page, where the phone has put it after one that came later', async () => {
      const [before, honest] = [desk.message(), fromGoneDesktop()];
      const since = Array.from({ length: 27 }, () => desk.message());
      atPhone.push(before, since[0], honest, ...since.slice(1));
      desk.get(PingPongService).isPongActive.next(false);
      await desk.receive(before, honest, ...since);
      desk.get(PingPongService).isPongActive.next(true);
      await eventually(() => expect(missed()).toEqual([]));
      expect(await desk.texts('ben')).toContain(honest.msg);
    });

    it('is found where it was written, however much has come before its writer had a line', async () => {
      const others = () => Array.from({ length: 60 }, () => desk.message());
      const late = () => fromGoneDesktop({ sequenceId: 2 });
      atPhone.push(desk.message(), late(), ...others(), late(), ...others());
      const isLate = ({ from }: RelayJson) => from === 'gone-desk';
      await desk.receive(...atPhone.filter((message) => !isLate(message)), ...atPhone.filter(isLate));
      await eventually(() => expect(missed()).toEqual([]));
      expect(await desk.texts('ben')).toEqual(atPhone.map(({ msg }) => msg));
    });

    it.each([
      ['costs the phone no more', {}, 10],
      ['that claims to be the oldest of all ends no search for others', { sequenceId: 0 }, 27],
    ])('is found however much has come before the phone could be asked, and a forged one %s', async (_, fields, count) => {
      desk.get(PingPongService).isPongActive.next(false);
      for (const msg of ['First of all', 'In the middle']) {
        const honest = fromGoneDesktop({ msg });
        await desk.receive(honest, fromGoneDesktop());
        const since = Array.from({ length: 600 }, () => desk.message({ conversationRefId: 'ben' }));
        await desk.db.messageTable.bulkPut(since.map((message) => updateMessageAfterSyncFromMobile(message)));
        // Somebody has written the twelfth to this device alone.
        atPhone.push(honest, ...since.toSpliced(11, 1));
      }
      const late = fromGoneDesktop({ sequenceId: atPhone.at(-60)!.sequenceId, msg: 'Written without a line' });
      atPhone.splice(-60, 0, late);
      await desk.receive(late, fromGoneDesktop(fields));
      desk.get(PingPongService).isPongActive.next(true);
      await eventually(() => expect(missed()).toEqual([]));
      const texts = await desk.texts('ben');
      expect([texts[0], texts[601], texts.at(-1), queries().length]).toEqual(['First of all', 'In the middle', late.msg, count]);
    });

    it('lets the phone rest the longer, the further back a forged one has it look', async () => {
      vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
      onTestFinished(() => void vi.useRealTimers());
      let seconds = 0;
      setInterval(() => seconds++, 1000);
      atPhone.push(...Array.from({ length: 90 }, () => desk.message()));
      await desk.receive(...atPhone, fromGoneDesktop({ sequenceId: 30 }));
      await eventually(() => expect(missed()).toEqual([]));
      expect(queries()).toHaveLength(3);
      await desk.receive(fromGoneDesktop({ sequenceId: 30 }));
      await eventually(() => (vi.advanceTimersByTime(100), expect(queries()).toHaveLength(6)));
      expect(seconds).toBeGreaterThanOrEqual(15);
    });

    it('has the phone hand over a page at most when it bears the id of an old one that lies elsewhere', async () => {
      const old = desk.message({ from: 'dov' });
      atPhone.push(...Array.from({ length: 30 }, () => desk.message()));
      await desk.receive(old, ...atPhone, fromGoneDesktop({ messageId: old.messageId }));
      await eventually(() => expect(missed()).toEqual([]));
      expect(queries()).toHaveLength(1);
    });

    it('comes within seconds among all that somebody forges, for whom the phone works no harder, and at once after a restart', async () => {
      vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
      onTestFinished(() => void vi.useRealTimers());
      const soon = (check: () => unknown) => eventually(() => (vi.advanceTimersByTime(50), check()));
      const forge = async () => {
        await desk.receive(fromGoneDesktop());
        await soon(() => expect(missed()).toEqual([]));
      };
      const writeInRest = async (msg: string) => {
        atPhone.push(fromGoneDesktop({ msg }));
        await desk.receive(...Array.from({ length: 50 }, () => fromGoneDesktop()), atPhone.at(-1)!);
        await desk.get(SealedRows).flush();
        vi.advanceTimersByTime(4000);
      };
      atPhone.push(...Array.from({ length: 60 }, () => desk.message()));
      await forge();
      await forge();
      expect(queries()).toHaveLength(4);
      await writeInRest('Honest');
      expect(queries()).toHaveLength(4);
      vi.advanceTimersByTime(1000);
      await soon(async () => expect(await desk.texts('ben')).toEqual(['Honest']));
      await forge();
      await writeInRest('Honest, too');
      expect(queries()).toHaveLength(6);
      await desk.restart();
      await soon(async () => expect(await desk.texts('ben')).toEqual(['Honest', 'Honest, too']));
    });
  });

  it('was written by a member of the group also when they have left since', async () => {
    const lastWords = fromGoneDesktop({ groupId: 'design', msg: 'Last words' });
    // Another member has read it already, and uses its id first.
    await desk.receive({ ...lastWords, fromLinkId: 'cleo' }, lastWords);
    desk.groups.set('design', { ...desk.groups.get('design')!, members: ['ana', 'ana-desk'] });
    await desk.event(EventType.groupMemberLeft, { group_id: 'design', target_user_id_list: ['ben'] });
    const tooLate = fromGoneDesktop({ groupId: 'design', msg: 'Too late' });
    await desk.receive(tooLate);
    await answer(1, lastWords);
    await answer(2, tooLate, lastWords);
    await eventually(() => expect(missed()).toEqual([]));
    expect(await desk.texts('design')).toEqual(expect.arrayContaining(['Last words']));
    expect(await desk.texts('design')).not.toContain('Too late');
  });

  it('was written before this device knew its group, by somebody who has left since', async () => {
    desk.get(MissedMessages).fetchSince('design', true, 0);
    await answer(1, desk.message({ from: 'dov', fromLinkId: 'dov', groupId: 'design', msg: 'First words' }));
    await eventually(() => expect(missed()).toEqual([]));
    expect(await desk.texts('design')).toEqual(['First words']);
  });

  it('is gone with its chat, if that was deleted while its sender had to be looked up', async () => {
    await desk.receive(desk.message({ msg: 'Seen' }));
    desk.isBackEndDown = true;
    const deleted = fromGoneDesktop({ msg: 'Deleted' });
    const taking = desk.receive(deleted);
    const wipe = JSON.stringify({ quoteType: QuoteType.edited, deleteChat: true });
    await desk.receive(desk.message({ from: 'ana-laptop', receivers: ['ben'], quoteJson: wipe }));
    const early = fromGoneDesktop({ msg: 'Written before, but came after', createAt: 1 });
    const takingNext = desk.receive(early);
    desk.isBackEndDown = false;
    await Promise.all([taking, takingNext]);
    await answer(1, early, deleted);
    await answer(2, early, deleted);
    await eventually(() => expect(missed()).toEqual([]));
    expect(await desk.texts('ben')).toEqual([early.msg]);
  });

  it('may be one of thousands that somebody makes up while the phone is away', async () => {
    await desk.receive(desk.message());
    for (let count = 0; count < 150; count++) await desk.receive(fromGoneDesktop());
    for (let count = 0; count < 150; count++) await desk.receive(fromGoneDesktop({ fromLinkId: `nobody${count}` }));
    const [honest, unlisted] = [fromGoneDesktop({ msg: 'Honest' }), fromGoneDesktop({ fromLinkId: 'gone', msg: 'Farewell' })];
    await desk.receive(honest, unlisted);
    expect(missed()).toHaveLength(202);

    desk.connector.publishToRelayUpstream.mockImplementation((query) => {
      if (query.messageType !== RelayMessageType.query) return;
      const { messageType, queryType, messageId } = { ...query, messageType: RelayMessageType.response };
      if (queryType === QueryType.conversation)
        void desk.fromPhone({ messageType, queryType, messageId, payloads: [{ id: 'ben' }, { id: 'gone' }] });
      else void answerTo(query, ...[honest, unlisted].filter(({ fromLinkId }) => fromLinkId === query.conversationRefId));
    });
    desk.get(PingPongService).isPongActive.next(false);
    await desk.fromPhone({ messageType: RelayMessageType.pong });
    await expect.poll(missed).toEqual([]);
    expect([(await desk.texts('ben')).at(-1), await desk.texts('gone')]).toEqual(['Honest', ['Farewell']]);
  });

  it('still needs the right to write where it does', async () => {
    const intruder = fromGoneDesktop({ fromLinkId: 'dov', groupId: 'design' });
    await desk.receive(intruder);
    await answer(1, intruder);
    await eventually(() => expect(missed()).toEqual([]));
    expect(await desk.texts('design')).toEqual([]);
  });
});
