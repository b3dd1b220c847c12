import { MessageContentType as Kind, MessagePayloadType, QuoteType, type RelayJson } from '@core/records';
import { Subject } from 'rxjs';
import { eventually, TestDesktop } from '../incoming/testing/test-desktop';
import { PreferenceDirectory } from '../directory';
import { MessageDeletionService } from '../incoming/message-deletion.service';
import { limitBursts } from './limit-bursts';
import { type Notice, noticeFor, type NotificationFacts } from './notification-rules';
import { notificationBody, notificationTitle } from './notification-texts';
import { type NotificationClickEvent, NotificationService } from './notification.service';

describe('noticeFor', () => {
  it.each<[(keyof NotificationFacts)[], Notice | null]>([
    [['isOnScreen'], 'shown'],
    [['isThreadMuted'], 'shown'],
    [['isOwn'], null],
    [['isSystemMessage'], null],
    [['isReadByMe'], null],
    [['isSilenced'], null],
    [['isWindowFocused'], 'shown'],
    [['isWindowFocused', 'isOnScreen'], 'spoken'],
    [['isWindowFocused', 'isOnScreen', 'isReadByMe'], 'spoken'],
    [['isWindowFocused', 'isOnScreen', 'isModalOpen'], 'shown'],
    [['isWindowFocused', 'isOnScreen', 'isColumnDisabled'], 'shown'],
    [['isWindowFocused', 'isThreadMuted', 'isModalOpen'], null],
  ])('%j: %s', (holding, expected) => {
    const facts = new Proxy({} as NotificationFacts, { get: (_, fact: keyof NotificationFacts) => holding.includes(fact) });
    expect(noticeFor(facts)).toBe(expected);
  });
});

describe("a notification's words", () => {
  const inGroup = { groupId: 'design' };
  const reaction = (quoteJson: RelayJson['quoteJson']) => ({ contentType: Kind.reaction, msg: '👍', quoteJson });

  it.each<[Partial<RelayJson>, string, string]>([
    [{ msg: 'Hello' }, 'Ben', 'Hello'],
    [{ ...inGroup, contentType: Kind.image }, 'Design', 'Ben: 📷 Photo'],
    [{ contentType: Kind.video, msg: 'Look' }, 'Ben', '🎥 Look'],
    [{ contentType: 'constructor' as Kind }, 'Ben', 'Unsupported feature'],
    [{ ...inGroup, contentType: Kind.note, contentJson: { details: 'Milk' } }, 'Design', 'Milk'],
    [{ contentType: Kind.note }, 'Ben', 'A new note created. Tap to view'],
    [
      { ...inGroup, contentType: Kind.call, contentJson: { hasVideo: true } },
      'Video call from Ben in Design',
      'Ben: Check your phone to answer',
    ],
    [{ ...inGroup, ...reaction({ sourceContentType: Kind.image }) }, 'Design', 'Ben reacted 👍 to: 📷 Photo'],
    [reaction({ sourceContentType: Kind.file, sourceContentName: 'a.pdf' }), 'Ben', 'reacted 👍 to: 📄 a.pdf'],
    [reaction({ sourceContentType: Kind.text }), 'Ben', 'reacted 👍'],
  ])('%j', (fields, title, body) => {
    const message = { contentType: Kind.text, msg: '', ...fields } as RelayJson;
    const names = { sender: 'Ben', group: 'Design' };
    expect([notificationTitle(message, names), notificationBody(message, names, String)]).toEqual([title, body]);
  });
});

describe('limitBursts', () => {
  afterEach(() => vi.useRealTimers());

  it('passes the first few at once, and of the rest the newest of each key later', () => {
    vi.useFakeTimers();
    const source = new Subject<string>();
    const passed: string[] = [];
    source.pipe(limitBursts(2, 1000, (value) => value[0])).subscribe((value) => passed.push(value));
    for (const value of ['a1', 'a2', 'a3', 'b1', 'a4', 'c1']) source.next(value);
    expect(passed.splice(0)).toEqual(['a1', 'a2']);
    vi.advanceTimersByTime(1000);
    expect(passed.splice(0)).toEqual(['a4', 'b1']);
    vi.advanceTimersByTime(1000);
    expect(passed).toEqual(['c1']);
  });
});

describe('NotificationService', () => {
  let shown: FakeNotification[];
  class FakeNotification {
    static readonly permission = 'granted';
    readonly close = vi.fn();
    onclick?: () => void;
    constructor(
      readonly title: string,
      readonly options: NotificationOptions,
    ) {
      shown.push(this);
    }
  }

  beforeEach(() => {
    shown = [];
    vi.stubGlobal('Notification', FakeNotification);
  });
  afterEach(() => vi.unstubAllGlobals());

  it('tells of news once, leads to its thread, and takes back what was read elsewhere', async () => {
    const desk = await TestDesktop.start();
    const service = desk.get(NotificationService);
    const clicks: NotificationClickEvent[] = [];
    service.init();
    service.init();
    service.notificationObserver.subscribe((click) => clicks.push(click));

    const root = desk.message({ groupId: 'design', msg: '**Hello** @[ana]' });
    const reply = desk.message({ groupId: 'design', msg: 'More', messageThreadId: root.messageId });
    await desk.receive(root, root, desk.change(root, { quoteType: QuoteType.edited }), reply);
    await eventually(() => expect(shown.map(({ options }) => options.body)).toEqual(['Ben: Hello @Ana', 'Ben: More']));

    await desk.receipt(MessagePayloadType.ackRead, 'ana', root);
    expect(shown.map(({ close }) => close.mock.calls.length)).toEqual([1, 0]);

    shown[1].onclick!();
    const click = { conversation: { id: 'design' }, thread: { messageId: root.messageId }, targetMessage: { msg: 'More' } };
    await eventually(() => expect(clicks).toMatchObject([click]));
  });

  it('does not tell of what was read elsewhere while this computer was off', async () => {
    const desk = await TestDesktop.start();
    desk.get(NotificationService).init();
    let catchUp!: () => void;
    const caughtUp = new Promise<void>((resolve) => (catchUp = resolve));
    desk.idle = () => caughtUp;
    const seen = desk.message();
    await desk.receive(seen, desk.message({ msg: 'Not seen' }));
    await desk.receipt(MessagePayloadType.ackRead, 'ana', seen);
    catchUp();
    await eventually(() => expect(shown.map(({ options }) => options.body)).toEqual(['Not seen']));
  });

  it('does not tell of a muted chat that turns up again after its deletion', async () => {
    const desk = await TestDesktop.start();
    desk.get(NotificationService).init();
    await desk.receive(desk.message());
    await eventually(() => expect(shown).toHaveLength(1));
    await desk.get(MessageDeletionService).deleteConversation('ben');
    const answered = new Promise((resolve) => setTimeout(resolve, 50));
    vi.spyOn(desk.get(PreferenceDirectory), 'getUserPreferencesV2').mockImplementation((id) =>
      answered.then(() => ({ success: { muted: id === 'ben' } })),
    );
    await desk.receive(desk.message(), desk.message({ from: 'cleo', msg: 'Not muted' }));
    await eventually(() => expect(shown.at(-1)!.options.body).toBe('Not muted'));
    expect([shown.length, desk.conversation('ben')!.muted]).toEqual([2, true]);
  });

  it('does not show the text of a message that was deleted while its notification was held back', async () => {
    const desk = await TestDesktop.start();
    desk.get(NotificationService).init();
    const burst = Array.from({ length: 6 }, () => desk.message());
    const deletion = desk.change(burst[5], { quoteType: QuoteType.deleted });
    await desk.receive(...burst, deletion, desk.message({ from: 'cleo', msg: 'Last' }));

    await eventually(() => expect(shown.at(-1)?.options.body).toBe('Last'));
    expect(shown.filter(({ options, close }) => options.body === burst[5].msg && close.mock.calls.length === 0)).toEqual([]);
  });
});
