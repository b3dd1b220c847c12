import { MessageContentType, MessageLayout, QuoteType, type RelayJson } from '@core/records';
import { eventually, TestDesktop } from '../incoming/testing/test-desktop';
import { OutgoingMessages } from '../outgoing/outgoing-messages';
import { MessageThreadService } from './message-thread.service';

let desk: TestDesktop;
let root: RelayJson;
beforeEach(async () => {
  desk = await TestDesktop.start();
  root = desk.message({ msg: '**Plan** <b>' });
});

const reply = (fields: Partial<RelayJson> = {}) => desk.message({ messageThreadId: root.messageId, ...fields });
const thread = () => desk.db.threadTable.getThreadByID(root.messageId);

describe('a thread', () => {
  it('follows its replies in whatever order they come and go', async () => {
    const threads = desk.get(MessageThreadService);
    const [first, second] = [reply({ msg: 'First' }), reply({ msg: 'Second' })];
    const attachment = reply({ msg: 'Attached', layout: MessageLayout.note });
    await desk.receive(root, second);
    await threads.getThreadCountOfGivenMessages([root]);
    await desk.receive(first);
    expect(await thread()).toMatchObject({ threadInfo: { msg: root.msg }, lastMessageObj: { msg: 'Second' }, hasReplies: true });
    await eventually(async () => expect(await thread()).toMatchObject({ threadPreferencesFetched: true }));
    expect(threads.getThreadTitle(root)).toBe('Plan <b>');

    await desk.receive(attachment);
    expect([(await thread())?.lastMessageObj?.msg, threads.getThreadFromState(root.messageId).size]).toEqual(['Attached', 2]);

    await desk.receive(...[attachment, second].map((message) => desk.change(message, { quoteType: QuoteType.deleted })));
    expect([(await thread())?.lastMessageObj?.msg, threads.getThreadFromState(root.messageId).size]).toEqual(['First', 1]);
    expect(await desk.texts('ben')).toEqual([root.msg]);
  });

  it('gets its row without the back end and before its root, and keeps nothing of a deleted root', async () => {
    desk.isBackEndDown = true;
    await desk.receive(reply());
    expect(await thread()).toMatchObject({ conversationRefId: 'ben', hasReplies: true, muted: false });
    await desk.receive(root);
    expect((await thread())?.threadInfo?.messageId).toBe(root.messageId);
    await desk.receive(desk.change(root, { quoteType: QuoteType.deleted }));
    expect(JSON.stringify(await thread())).not.toContain('Plan');
  });

  it.each([
    ['root', 'deletion', 'reply'],
    ['reply', 'deletion'],
    ['reply', 'deletion', 'root'],
  ])('never shows the words of a root that was deleted, when there come %s, %s, %s', async (...steps) => {
    const records = {
      root,
      reply: reply({ threadTitle: root.msg }),
      deletion: desk.change(root, { quoteType: QuoteType.deleted }),
    };
    for (const step of steps) await desk.receive(records[step as keyof typeof records]);
    expect(await thread()).toMatchObject({ threadTitle: 'Message was deleted' });
    expect(JSON.stringify([await thread(), await desk.db.messageTable.getAllMessages()])).not.toContain('Plan');
  });

  it('goes once its root and every reply were deleted, here or by their writers', async () => {
    const [own, bens] = [reply({ from: 'ana' }), reply()];
    const deleteHere = (message: RelayJson) =>
      desk.get(OutgoingMessages).deleteMessages({ id: 'ben', type: 'oneToOne' }, [message]);
    await desk.receive(root, own, bens);
    await deleteHere(root);
    await deleteHere(own);
    expect(await thread()).toMatchObject({ threadInfo: { msg: 'Message was deleted' }, lastMessageId: bens.messageId });
    await desk.receive(desk.change(bens, { quoteType: QuoteType.deleted }));
    expect(await thread()).toBeUndefined();
  });

  it('keeps its place when its root changes, and has that of its root once its replies are gone', async () => {
    const task = { ...root, contentType: MessageContentType.note, contentJson: '{"title":"Roof","noteType":"Task"}' };
    const answer = reply();
    await desk.receive(task, answer, desk.change(task, { quoteType: QuoteType.edited }, { modifyAt: answer.modifyAt + 1 }));
    expect((await thread())?.lastMsgUpdateTime).toBe(answer.createAt);
    await desk.receive(desk.change(answer, { quoteType: QuoteType.deleted }));
    expect((await thread())?.lastMsgUpdateTime).toBe(root.createAt);
  });

  it('has the time of its latest reply, also when an older one is edited', async () => {
    const [first, second] = [reply(), reply()];
    const edit = desk.change(first, { quoteType: QuoteType.edited }, { modifyAt: second.createAt + 1 });
    await desk.receive(root, first, second, edit);
    expect(await thread()).toMatchObject({ lastMessageId: first.messageId, lastMsgUpdateTime: second.createAt });
  });

  it('follows the edit and the deletion of a root that is itself a reply', async () => {
    const outer = root;
    root = reply({ msg: 'Aside' });
    await desk.receive(outer, root, reply());
    await desk.receive(desk.change(root, { quoteType: QuoteType.edited }, { msg: 'Aside, mended' }));
    expect(await thread()).toMatchObject({ threadInfo: { msg: 'Aside, mended' } });
    await desk.receive(desk.change(root, { quoteType: QuoteType.deleted }));
    expect(JSON.stringify(await thread())).not.toContain('Aside');
  });
});

describe('a note', () => {
  it('is a thread of its own, has each label once, and leaves no trace when it is deleted', async () => {
    const note = {
      ...root,
      groupId: 'design',
      contentType: MessageContentType.note,
      contentJson: '{"title":"Plan","labels":["a","b"]}',
    };
    const contentJson = { title: 'New plan', labels: ['b', 'c', 'c'] };
    await desk.receive(note, desk.change(note, { quoteType: QuoteType.edited }, { from: 'cleo', contentJson }));
    const stored = (await desk.db.messageTable.getById(note.messageId))!;

    const labels = await desk.db.conversationLabelTable.getConversationLabelListByMessageId(note.messageId);
    const searchRows = await desk.db.searchIndexTable.getSearchIndexListByMessageId(note.messageId);
    expect(labels?.map(({ label }) => label).sort()).toEqual(['b', 'c']);
    const found = searchRows?.filter(({ key }) => key in contentJson).map(({ value }) => value);
    expect(found?.sort()).toEqual(['New plan', 'b', 'c']);
    expect(await thread()).toMatchObject({
      hasReplies: false,
      threadInfo: { contentJson: { ...contentJson, labels: ['b', 'c'] } },
    });

    await desk.get(OutgoingMessages).deleteMessages({ id: 'design', type: 'group' }, [stored]);
    const traces = () =>
      Promise.all([
        desk.db.conversationLabelTable.getConversationLabelListByMessageId(note.messageId),
        desk.db.searchIndexTable.getSearchIndexListByMessageId(note.messageId),
        thread(),
      ]);
    await eventually(async () => expect(await traces()).toEqual([[], [], undefined]));
  });
});
