import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { DownloadWorker } from '@core/files/testing/download-worker';
import {
  contentOf,
  type ConversationRecord,
  EventActionType,
  EventType,
  MessageContentType,
  MessagePayloadType,
  QuoteType,
  type RelayJson,
  RelayMessageType,
} from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { TestDatabase } from '@db/testing/test-database';
import { isDeparture } from '../connection/publication-rules';
import { EventQueue } from '../event-queue';
import { NotificationSources } from '../notifications/notification-sources';
import { OutgoingMessages } from '../outgoing/outgoing-messages';
import { PendingTaskReplay } from '../outgoing/pending-task-replay';
import { ConversationRows } from '../conversation-rows';
import { ConversationService } from '../conversations/conversation.service';
import { PayloadProcessorService } from './payload-processor.service';
import { eventually, TestDesktop } from '../incoming/testing/test-desktop';

const EDIT = { quoteType: QuoteType.edited };
const DELETION = { quoteType: QuoteType.deleted, deleteForMe: false };
const WIPE = { quoteType: QuoteType.edited, deleteChat: true };

let desk: TestDesktop;
beforeEach(async () => (desk = await TestDesktop.start()));

describe('a message that arrives', () => {
  it('is stored, listed and counted once, and every device of its sender learns of it', async () => {
    const hello = desk.message({ msg: 'Hello', conversationRefId: 'cleo' });
    await desk.receive(hello);
    expect(desk.takeTopics()).toEqual(['ben/delivered', 'ben-desk/delivered']);
    await desk.receive(hello);

    expect(await desk.texts('ben')).toEqual(['Hello']);
    expect(desk.conversation('ben')).toMatchObject({ name: 'Ben', lastMessage: 'Hello', unreadCount: 1 });
    expect(desk.conversation('cleo')).toBeUndefined();
  });

  it('from another own device lies in the conversation of its receiver, as sent', async () => {
    const own = desk.message({ from: 'ana-laptop', receivers: ['ben'] });
    await desk.receive(own);
    await desk.restart();
    await desk.info.hydrateAggregatedCounts(own.messageId);

    expect(await desk.texts('ben')).toEqual([own.msg]);
    expect([desk.info.isMessageSent(own.messageId), desk.info.getUnreadCount('ben'), desk.published]).toEqual([true, 0, []]);
  });

  it('needs no cipher when its sender has no keys', async () => {
    await desk.deliver('ana-desk/inbox', desk.message({ from: 'cleo' }));
    expect(await desk.texts('cleo')).toEqual(['Text 1']);
  });

  it('is neither counted nor acknowledged until there is room to store it, and keeps its order', async () => {
    let failures = 0;
    desk.get(TestDatabase).failsWhen = ({ operationType }) => operationType === 'saveMessage' && ++failures > 0;
    const [first, second] = [desk.message(), desk.message()];
    const [taking, takingNext] = [desk.receive(first), desk.receive(desk.change(first, EDIT, { msg: 'Edited' }), second)];
    await eventually(() => expect(failures).toBeGreaterThan(0));
    await eventually(() => expect([desk.info.getUnreadCount('ben'), desk.published]).toEqual([0, []]));
    desk.get(TestDatabase).failsWhen = () => false;
    await Promise.all([taking, takingNext]);
    expect(await desk.texts('ben')).toEqual(['Edited', second.msg]);
    expect(desk.info.getUnreadCount('ben')).toBe(2);
  });

  it('without its neighbours, as an old one that is edited, is no news, and the last message stays', async () => {
    const [old, last, late] = [desk.message(), desk.message({ msg: 'Last' }), desk.message({ createAt: 1 })];
    const heard: string[] = [];
    desk.get(NotificationSources).notificationPayload$.subscribe(({ messageId }) => heard.push(messageId));
    desk.get(ConversationListModel).addOrUpdate({ id: 'ben', type: 'oneToOne', lastMessageObj: { ...last, createAt: 100_000 } });
    await desk.receive(desk.change(old, EDIT), { ...late, sequenceId: 1 });

    expect(await desk.db.messageTable.getMessagesByConvRefId('ben')).toMatchObject([
      { hasGapAfter: true },
      { hasGapAfter: true },
    ]);
    expect([heard, desk.conversation('ben')?.lastMessage]).toEqual([[late.messageId], 'Last']);
  });

  it('becomes unread at its second pass when the first was cut off after storing it', async () => {
    const cutOff = desk.message();
    await desk.db.messageTable.save({ ...cutOff, conversationRefId: 'ben' });
    await desk.receive(cutOff);
    await eventually(() => expect(desk.conversation('ben')).toMatchObject({ unreadCount: 1, lastMessageId: cutOff.messageId }));
  });

  it('waits while its sender cannot be looked up, and nobody else does', async () => {
    desk.isBackEndDown = true;
    const waiting = [desk.message({ from: 'eve-desk' }), desk.message({ from: 'dov', groupId: 'design' })].map((message) =>
      desk.receive(message),
    );
    await desk.receive(desk.message(), desk.message({ groupId: 'design' }));
    expect(await Promise.all(['eve', 'ben', 'design'].map((id) => desk.texts(id)))).toEqual([[], ['Text 3'], ['Text 4']]);
    const design = desk.groups.get('design')!;
    desk.groups.set('design', { ...design, members: [...design.members!, 'dov'] });
    desk.isBackEndDown = false;
    await Promise.all(waiting);
    expect(await Promise.all(['eve', 'design'].map((id) => desk.texts(id)))).toEqual([['Text 1'], ['Text 2', 'Text 4']]);
  });

  it('waits for an event in the order in which its device wrote, also when it could not be read at once', async () => {
    const stored: string[] = [];
    desk.db.messageTable.onMessageDbChanges().subscribe(({ msg }) => stored.push(msg));
    let end!: () => void;
    void desk.get(EventQueue).run('design', () => new Promise<void>((resolve) => (end = resolve)));
    const [first, second] = [1, 2].map(() => desk.message({ groupId: 'design' }));
    const decrypt = () => Promise.resolve(JSON.stringify(first));
    const taking = desk.deliver('ana-desk/inbox', { ...first, cipherType: 1, msg: '' }, { decrypt });
    await desk.receive(desk.message());
    const takingNext = desk.receive(second);
    end();
    await Promise.all([taking, takingNext]);
    expect(stored).toEqual(['Text 3', 'Text 1', 'Text 2']);
  });

  it('is kept when its sender has run out of sequence ids', async () => {
    const sequenceIds = [1e15 - 1, 1e15, 1e21];
    await desk.receive(...sequenceIds.map((sequenceId) => desk.message({ sequenceId })));
    expect(await desk.texts('ben')).toEqual(['Text 1', 'Text 2', 'Text 3']);
  });

  it('counts in a group between the events that its sender has joined and left, and before when the back end knows', async () => {
    const design = desk.groups.get('design')!;
    const write = (msg: string) => desk.receive(desk.message({ from: 'dov', groupId: 'design', msg }));
    const change = { group_id: 'design', updated_by: 'ben', target_user_id_list: ['dov'] };
    desk.groups.set('design', { ...design, members: [...design.members!, 'dov'] });
    await write('Just joined');
    desk.groups.set('design', design);
    await desk.event(EventType.groupMemberRemoved, change);
    await write('Removed');
    await desk.event(EventType.groupUpdated, { ...change, action_type: EventActionType.memberAdded });
    await write('Back for a moment');
    await desk.event(EventType.groupMemberLeft, change);
    await write('Gone');
    const written = (await desk.db.messageTable.getMessagesByConvRefId('design')).filter(({ from }) => from);
    expect(written.map(({ msg }) => msg)).toEqual(['Just joined', 'Back for a moment']);
  });
});

it('the last words and deletions of members count until the event that ends their right, however early the list knows', async () => {
  const design = desk.groups.get('design')!;
  const refresh = (fields: Partial<ConversationRecord>) => {
    desk.groups.set('design', { ...design, ...fields });
    return desk.get(ConversationRows).save(desk.get(ConversationService).listGroup(desk.groups.get('design')!));
  };
  const inGroup = (from: string, msg: string) => desk.message({ from, groupId: 'design', msg });
  const [spam, kept] = [inGroup('ben-desk', 'Spam'), inGroup('ben-desk', 'Kept')];
  await refresh({ members: [...design.members!, 'dov'], groupAdmins: ['cleo'] });
  await desk.receive(spam, kept);
  await refresh({ members: ['ana', 'ana-desk', 'ben', 'ben-desk'], groupAdmins: [] });
  await desk.restart();

  await desk.receive(desk.change(spam, DELETION, { from: 'cleo' }), inGroup('cleo', 'Last words'));
  const people = { group_id: 'design', updated_by: 'ben' };
  await desk.event(EventType.groupMemberRoleUpdated, { ...people, target_user_id: 'cleo', target_role: 'member' });
  await desk.event(EventType.groupMemberRemoved, { ...people, target_user_id_list: ['dov'] });
  await desk.receive(desk.change(kept, DELETION, { from: 'cleo' }), inGroup('dov', 'Too late'), inGroup('cleo', 'Still here'));

  const written = (await desk.db.messageTable.getMessagesByConvRefId('design')).filter(({ from }) => from);
  expect(written.map(({ msg }) => msg)).toEqual(['Kept', 'Last words', 'Still here']);
});

it('what was written in a group before the user was removed is unread, however early the list knows', async () => {
  desk.groups.set('design', { ...desk.groups.get('design')!, members: ['ben', 'ben-desk'] });
  desk.get(ConversationService).listGroup(desk.groups.get('design')!);
  await desk.receive(desk.message({ groupId: 'design' }));
  await desk.event(EventType.groupMemberRemoved, { group_id: 'design', target_user_id_list: ['ana'] });
  expect(desk.conversation('design')).toMatchObject({ hasLeftGroup: true, unreadCount: 1 });
});

it('what members write into a group counts until the event that only admins may, and in threads also after it', async () => {
  const design = { ...desk.groups.get('design')!, access_preset: 'restricted' };
  const inGroup = (from: string, msg: string, messageThreadId?: string) =>
    desk.message({ from, groupId: 'design', msg, messageThreadId });
  const root = inGroup('ben-desk', 'Root');
  await desk.receive(root);
  desk.groups.set('design', design);
  // Who was put out of the group as well has had no answer about its members.
  desk.get(ConversationService).listGroup({ ...design, access_preset: '', members: [] });
  await desk.get(ConversationRows).save(desk.get(ConversationService).listGroup(design));
  await desk.restart();

  await desk.receive(inGroup('cleo', 'In time'));
  const change = { group_id: 'design', updated_by: 'ben', updated_fields: 'access_preset' };
  await desk.event(EventType.groupUpdated, { ...change, action_type: EventActionType.fieldUpdated });
  await desk.receive(inGroup('cleo', 'Too late'), inGroup('ben', 'By the owner'), inGroup('cleo', 'Reply', root.messageId));
  expect(await desk.texts('design')).toEqual(['Root', 'In time', 'By the owner']);
  expect(await desk.texts(root.messageId)).toEqual(['Reply']);
});

describe('a forged record', () => {
  type Forgery = (stored: RelayJson) => Promise<void>;
  const inGroup = (fields: Partial<RelayJson>) => desk.message({ groupId: 'design', ...fields });

  it.each<[string, Forgery]>([
    ["another sender than the envelope's", () => desk.receiveFrom('cleo', inGroup({ from: 'ben-desk' }))],
    ["another person's link id", () => desk.receive(inGroup({ from: 'cleo', fromLinkId: 'ben' }))],
    [
      'the own link id in a plain record',
      () => desk.deliver('ana-desk/inbox', desk.message({ from: 'cleo', fromLinkId: 'ana' })),
    ],
    ['no cipher, from a device that has keys', () => desk.deliver('ana-desk/inbox', desk.message())],
    ["a person's link id beside a made-up sender", () => desk.receive(desk.message({ from: 'gone-desk', fromLinkId: 'ben' }))],
    [
      "a person's name and nobody's id",
      () => desk.receive(desk.message({ from: 'gone', fromLinkId: 'gone', senderName: 'Ben' })),
    ],
    ['a group that the sender is not in', () => desk.receive(inGroup({ from: 'dov' }))],
    ['a group that does not exist', () => desk.receive(inGroup({ groupId: 'ben' }))],
    ["another group than the topic's", () => desk.deliver('weekend/ginbox', inGroup({}))],
    ["an edit of another's message", (stored) => desk.receive(desk.change(stored, EDIT, { from: 'cleo', msg: 'Forged' }))],
    ["a deletion of another's message", (stored) => desk.receive(desk.change(stored, DELETION, { from: 'cleo' }))],
    ['a wipe by a mere member', (stored) => desk.receive(desk.change(stored, WIPE, { from: 'cleo' }))],
    ['a wipe from a private chat', (stored) => desk.receive(desk.change(stored, WIPE, { from: 'dov', groupId: '' }))],
    ['a system message', () => desk.receive(inGroup({ contentType: MessageContentType.systemMessage }))],
    ['a conversation as its thread', () => desk.receive(desk.message({ from: 'dov', messageThreadId: 'design' }))],
    ["another conversation's thread", (stored) => desk.receive(desk.message({ from: 'dov', messageThreadId: stored.messageId }))],
    [
      'a reaction from outside',
      ({ messageId }) => {
        const quoteJson = { quoteType: QuoteType.replied, sourceMessageId: messageId };
        return desk.receive(desk.message({ from: 'dov', contentType: MessageContentType.reaction, quoteJson }));
      },
    ],
    ['a huge text', () => desk.receive(inGroup({ msg: 'x'.repeat(2_000_000) }))],
    [
      'a blocked sender',
      () => {
        desk.conversation('ben')!.blocked = true;
        return desk.receive(desk.message());
      },
    ],
  ])('with %s changes nothing and is logged by its id', async (_, forge) => {
    const stored = inGroup({ msg: 'Genuine' });
    await desk.receive(desk.message(), stored);
    const state = async () => [
      await desk.db.messageTable.getAllMessages(),
      desk.conversation('dov'),
      desk.info.getUnreadCount('design'),
    ];
    const before = await state();
    desk.takeTopics();

    await forge(stored);

    expect(await state()).toEqual(before);
    expect(desk.published).toEqual([]);
    expect(desk.warnings).toEqual([expect.stringMatching(/refused message "m\d+\."/)]);
  });
});

describe('a change', () => {
  it('replaces the text in its place and starts the receipts anew; an older one does nothing', async () => {
    const [first, second] = [desk.message({ msg: 'Helo' }), desk.message({ msg: 'Second' })];
    const edit = desk.change(first, EDIT, { msg: 'Hello', sequenceId: 99 });
    await desk.receive(first, second);
    await desk.info.markAsRead('ben');
    await desk.receive(desk.change(edit, EDIT, { msg: 'Hello!' }), edit, first);

    expect(await desk.texts('ben')).toEqual(['Hello!', 'Second']);
    expect([...desk.info.getSelfUnreadMessages('ben')]).toEqual([first.messageId]);
    expect(await desk.db.pendingTaskTable.getAllPendingTask()).toEqual([]);
  });

  it('is announced when it comes alone, unless it is from before all that is held here', async () => {
    const announced: string[] = [];
    desk.get(NotificationSources).notificationPayload$.subscribe(({ msg }) => announced.push(msg));
    const [old, held, editedBeforeItLeft] = [desk.message(), desk.message(), desk.message()];
    await desk.receive(held);
    for (const message of [old, held, editedBeforeItLeft])
      await desk.receive(desk.change(message, { quoteType: QuoteType.edited }, { msg: `${message.msg}, edited` }));
    expect(announced).toEqual([held.msg, `${editedBeforeItLeft.msg}, edited`]);
  });

  it('of a note is announced and unread when it says something new', async () => {
    const announced: unknown[] = [];
    desk.get(NotificationSources).notificationPayload$.subscribe((message) => announced.push(contentOf(message).title));
    const note = desk.message({ contentType: MessageContentType.note, contentJson: { title: 'Boat' } });
    const renamed = desk.change(note, EDIT, { contentJson: { title: 'Ferry' } });
    const joined = desk.change(renamed, EDIT);
    await desk.receive(note, renamed, joined);
    expect([announced, desk.info.getUnreadCount('ben')]).toEqual([['Boat', 'Ferry'], 1]);
    await desk.info.markAsRead('ben');
    await desk.receive(desk.change(joined, EDIT));
    expect([announced.length, desk.info.getUnreadCount('ben')]).toEqual([2, 0]);

    const own = desk.change(joined, EDIT, {
      from: 'ana-laptop',
      modifyAt: joined.modifyAt + 20,
      contentJson: { title: 'Ferry', details: 'Oars' },
    });
    const late = desk.change(joined, EDIT, { modifyAt: joined.modifyAt + 10, contentJson: { title: 'Ferry', labels: ['trip'] } });
    await desk.receive(own, late);
    const both = { title: 'Ferry', details: 'Oars', labels: ['trip'] };
    await desk.receive(desk.change(own, EDIT, { from: 'ben-desk', modifyAt: own.modifyAt + 20, contentJson: both }));
    expect(desk.info.getUnreadCount('ben'), 'what came late').toBe(1);

    const conversation = desk.conversation('ben')!;
    const mine = await desk.get(OutgoingMessages).editNote(conversation, note.messageId, () => ({ title: 'Raft' }));
    expect(desk.info.getUnreadCount('ben'), 'after an own change').toBe(0);
    const contentJson = { ...both, labels: ['trip', 'May'] };
    await desk.receive(desk.change(own, EDIT, { from: 'ben-desk', modifyAt: mine!.modifyAt - 1, contentJson }));
    expect(desk.info.getUnreadCount('ben'), 'what is joined here').toBe(1);
    await desk.info.markAsRead('ben');
    const there = (await desk.db.messageTable.getStoredById(note.messageId))!;
    await desk.receive(desk.change(there, EDIT, { from: 'ben-desk', fromLinkId: 'ben', modifyAt: there.modifyAt + 1 }));
    expect(desk.info.getUnreadCount('ben'), 'the same, joined by another').toBe(0);
  });

  it.each([
    ['its writer', {}],
    ['the user, for themselves alone', { from: 'ana', receivers: ['ben'] }],
  ])('that deletes leaves no trace, whichever of message and deletion comes first or twice, from %s', async (_, fields) => {
    const quote = { ...DELETION, deleteForMe: 'from' in fields };
    const [kept, deleted, overtaken] = [desk.message({ msg: 'Kept' }), desk.message(), desk.message()];
    const announced: string[] = [];
    desk.get(DataShareService).singleMessageDelete$.subscribe((id) => announced.push(id));
    await desk.receive(kept, deleted, desk.change(deleted, quote, fields), desk.change(overtaken, quote, fields));
    expect(desk.conversation('ben')).toMatchObject({ lastMessage: 'Kept', unreadCount: 1 });
    await desk.restart();
    await desk.receive(overtaken, deleted);

    expect(await desk.texts('ben')).toEqual(['Kept']);
    expect(desk.conversation('ben')).toMatchObject({ lastMessage: 'Kept', unreadCount: 1 });
    expect(announced).toEqual([deleted.messageId]);
  });

  it('that deletes ahead without the right does not keep the message out', async () => {
    const message = desk.message({ groupId: 'design' });
    await desk.receive(desk.change(message, DELETION, { from: 'cleo' }), message);
    expect(await desk.texts('design')).toEqual([message.msg]);
  });

  it('passes once the back end says that its sender has become an admin', async () => {
    const message = desk.message({ groupId: 'design' });
    desk.groups.set('design', { ...desk.groups.get('design')!, groupAdmins: ['cleo'] });
    await desk.receive(message, desk.change(message, DELETION, { from: 'cleo' }));
    expect(await desk.texts('design')).toEqual([]);
  });

  it.each(['stored', 'not stored'])('that wipes the chat spares what is newer than its marker, %s here', async (marker) => {
    const [older, last, newer] = [desk.message(), desk.message(), desk.message({ msg: 'Newer' })];
    await desk.receive(older, ...(marker === 'stored' ? [last] : []), newer, desk.change(last, WIPE));
    expect(await desk.texts('ben')).toEqual(['Newer']);
    await desk.receive(desk.change(newer, WIPE));
    expect(desk.conversation('ben')).toMatchObject({ lastMessage: '', unreadCount: 0 });
  });

  const deletedOnPhone = (id: string) =>
    desk.fromPhone({ messageType: RelayMessageType.conversation, deletedConversations: [id] });
  const deletedOnLaptop = (id: string) =>
    desk.receive(desk.message({ from: 'ana-laptop', receivers: [id], quoteJson: JSON.stringify(WIPE) }));
  it.each([
    ['another desktop', 'ben', deletedOnLaptop],
    ['the phone', 'ben', deletedOnPhone],
    ['the phone', 'design', deletedOnPhone],
  ])('that wipes the chat from %s leaves what has not been sent to %s', async (_, id, wipe) => {
    await desk.receive(desk.message({ groupId: id === 'design' ? id : '' }));
    desk.connector.publishToPersistentClient = () => new Promise(() => undefined);
    await desk.get(OutgoingMessages).sendText(desk.conversation(id)!, 'On the train');
    await wipe(id);
    const waiting = await desk.db.pendingTaskTable.getAllPendingTask();
    expect([await desk.texts(id), desk.conversation(id)?.lastMessageObj?.msg]).toEqual([['On the train'], 'On the train']);
    expect(desk.get(ConversationListModel).uiList.map((listed) => listed.id)).toContain(id);
    expect(waiting.some(isDeparture)).toBe(true);
  });

  it('that wipes the chat reaches what was written before it, whatever it was counted as', async () => {
    const [last, counted] = [desk.message(), desk.message({ sequenceId: 900, createAt: 1001, modifyAt: 1001 })];
    const newcomer = desk.message({ groupId: 'design', sequenceId: 1 });
    await desk.receive(last, counted, newcomer, desk.change(last, WIPE, { modifyAt: 1002 }));
    expect([await desk.texts('ben'), await desk.texts('design')]).toEqual([[], [newcomer.msg]]);
  });

  it('that wipes the chat reports as read only what goes', async () => {
    const [last, newer] = [desk.message(), desk.message()];
    await desk.receive(last, newer, desk.change(last, WIPE), desk.change(last, WIPE));
    const receipts = desk.published.filter(({ topic }) => topic === 'ben/read');
    expect(receipts).toMatchObject([{ payload: { messageId: last.messageId } }]);
    expect([...desk.info.getSelfUnreadMessages('ben')]).toEqual([newer.messageId]);
  });

  it.each<[string, (victim: RelayJson) => Partial<RelayJson>]>([
    ['is named like another conversation', () => ({ messageId: 'design' })],
    ["begins like a thread's root", ({ messageId }) => ({ messageId: messageId.slice(0, 1) })],
    ["lies in a thread that begins like another's root", ({ messageId }) => ({ messageThreadId: messageId.slice(0, 1) })],
  ])('that wipes the chat reaches no other one through a message that %s', async (_, baitFor) => {
    const root = desk.message({ groupId: 'design' });
    await desk.receive(root, desk.message({ groupId: 'design', messageThreadId: root.messageId }));
    const last = desk.message({ from: 'dov' });
    await desk.receive({ ...last, messageId: 'bait', ...baitFor(root) }, last, desk.change(last, WIPE));
    expect(await Promise.all(['dov', 'design', root.messageId].map((key) => desk.texts(key)))).toEqual([
      [],
      ['Text 1'],
      ['Text 2'],
    ]);
  });

  it('that wipes the chat of a group is taken from the own account after it has left', async () => {
    const last = desk.message({ groupId: 'design' });
    await desk.receive(last);
    desk.groups.delete('design');
    desk.conversation('design')!.removeGroupMembers('ana');
    await desk.receive(desk.change(last, WIPE, { from: 'ana-laptop' }));
    expect(await desk.texts('design')).toEqual([]);
  });

  it('that edits does not bring back what the user has deleted here meanwhile', async () => {
    const own = desk.message({ from: 'ana-laptop', receivers: ['ben'] });
    await desk.receive(own);
    const [{ modifyAt }] = await desk.get(OutgoingMessages).deleteMessages(desk.conversation('ben')!, [own]);
    await desk.receive(desk.change(own, EDIT, { modifyAt: modifyAt + 1 }));
    expect(await desk.texts('ben')).toEqual(['Message was deleted']);
  });

  it('that edits stays unread although pending work is replayed in the middle of it', async () => {
    const message = desk.message();
    await desk.receive(message);
    const { pendingTaskTable: tasks, messageStatusTable: statuses } = desk.db;
    const reset = statuses.resetMessageStatusBySrcMsg.bind(statuses);
    const read = tasks.getAllPendingTask.bind(tasks);
    let replay!: Promise<void>;
    vi.spyOn(statuses, 'resetMessageStatusBySrcMsg').mockImplementationOnce(async (messageId) => {
      const found = await read();
      vi.spyOn(tasks, 'getAllPendingTask').mockImplementationOnce(() => editing.then(() => found));
      replay = desk.get(PendingTaskReplay).executePendingTask();
      return reset(messageId);
    });
    const editing = desk.receive(desk.change(message, EDIT));
    await editing;
    await replay;
    expect(desk.info.getUnreadCount('ben')).toBe(1);
  });

  it('that this device sent to a large group leaves its own row alone when it comes back', async () => {
    const own = desk.message({ from: 'ana-desk', groupId: 'design', conversationRefId: 'design' });
    await desk.db.messageTable.save({ ...own, msg: 'Message was deleted' });
    await desk.deliver('design/ginbox', desk.change(own, DELETION));
    expect(await desk.texts('design')).toEqual(['Message was deleted']);
  });
});

describe('a file', () => {
  afterEach(() => vi.unstubAllGlobals());

  it('is fetched ahead and decrypted; one that was tampered with marks its message', async () => {
    const [key, iv] = [new Uint8Array(32).fill(1), new Uint8Array(12).fill(2)];
    const cryptoKey = await crypto.subtle.importKey('raw', key, 'AES-GCM', false, ['encrypt']);
    const card = new TextEncoder().encode('BEGIN:VCARD\r\nFN:Zoë Öz\r\nTEL;TYPE=CELL:+15550199\r\nEND:VCARD');
    const encrypted = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, cryptoKey, card);
    vi.stubGlobal('Worker', DownloadWorker);
    vi.stubGlobal('fetch', (url: string) => Promise.resolve(new Response(url.endsWith('card') ? encrypted : encrypted.slice(1))));
    const secret = { attachmentKey: btoa(String.fromCharCode(...key)), attachmentIV: btoa(String.fromCharCode(...iv)) };
    const [whole, broken] = ['card', 'broken'].map((name) =>
      desk.message({ contentType: MessageContentType.contact, contentUrls: [`https://files.test/${name}`], ...secret }),
    );

    await desk.receive(whole, broken);

    await eventually(async () =>
      expect(await desk.db.messageTable.getMessagesByConvRefId('ben')).toMatchObject([
        { isContentExists: true, contactName: 'Zoë Öz', contactNumber: '+15550199' },
        { isContentExists: false, errorOccured: true },
      ]),
    );
  });
});

describe('live traffic', () => {
  it('goes to the stream of its topic; the own presence and what is malformed go nowhere', () => {
    const { statusPayload$, typingPayload$, callEventsPayload$ } = desk.get(PayloadProcessorService);
    const heard: string[] = [];
    for (const [name, stream] of Object.entries({ statusPayload$, typingPayload$, callEventsPayload$ })) {
      (stream as typeof callEventsPayload$).subscribe(() => heard.push(name));
    }
    const presence = { status: { lastSeen: 1 } };
    const traffic: [string, unknown][] = [
      ['ana-desk/status', presence],
      ['ben/status', {}],
      ['ben/typing', null],
      ['ben/unknown', {}],
      ['ben/status', presence],
      ['design/typing', { type: MessagePayloadType.typing }],
      ['ana-desk/call_events', {}],
    ];
    for (const [topic, payload] of traffic) desk.connector.mqttPayload$.next({ topic, payload });
    expect(heard).toEqual(['statusPayload$', 'typingPayload$', 'callEventsPayload$']);
  });
});
