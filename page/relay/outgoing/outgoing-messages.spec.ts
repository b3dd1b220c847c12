import { ConversationListModel } from '@core/conversations/conversation-list.model';
import {
  type AckPayload,
  GroupCategory,
  MediaType,
  MessageContentType,
  MessageStatus,
  newNoteContent,
  PendingTaskQuery,
  quoteOf,
  QuoteType,
  type RelayJson,
} from '@core/records';
import { ProtectedStorage } from '@core/shell/protected-storage';
import { ClosingWork } from '@core/state/closing-work';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { TableName } from '@db/stores';
import { testMessage } from '@db/testing/rows';
import { TestDatabase } from '@db/testing/test-database';
import { MqttConnectorService } from '../connection/mqtt-connector.service';
import { ContactDirectory, GroupDirectory, GroupMemberDirectory, PreferenceDirectory, TeamDirectory } from '../directory';
import { InboxQueue } from '../encryption/inbox-queue';
import { MessageDeletionService } from '../incoming/message-deletion.service';
import { MessageService } from '../publishing/message.service';
import { TestBroker, type TestClient } from '../testing/test-broker';
import { OWN, TestDevice, TestPeer } from '../testing/test-device';
import { OutgoingMessages } from './outgoing-messages';
import { PendingTaskReplay } from './pending-task-replay';
import { PendingTasks } from '../connection/pending-tasks';
import type { Addressee } from '../connection/publication-rules';

describe('OutgoingMessages', () => {
  const WITH_BEN: Addressee = { id: 'ben', type: 'oneToOne' };
  const LARGE = {
    id: 'large',
    type: 'group',
    groupCategory: GroupCategory.large,
    members: ['me', 'my-desk', 'ben'],
  } satisfies Addressee;
  const CREW = {
    id: 'crew',
    type: 'group',
    groupCategory: GroupCategory.small,
    members: ['me', 'my-desk', 'ben'],
  } satisfies Addressee;
  const WAIT = { timeout: 45_000, interval: 5 };
  let broker: TestBroker;
  let device: TestDevice;
  let ben: TestPeer;
  let phone: TestPeer;

  const outgoing = () => device.get(OutgoingMessages);
  const db = () => device.get(DbOperationService);
  const waitForTasks = (count: number) =>
    vi.waitFor(async () => expect(await db().pendingTaskTable.getAllPendingTask()).toHaveLength(count), WAIT);

  function start(): void {
    for (const conversation of [WITH_BEN, CREW]) device.get(ConversationListModel).addOrUpdate(conversation);
    device.get(PendingTaskReplay).init();
    device.get(MqttConnectorService).init();
  }

  async function published(client: TestClient, count: number) {
    await vi.waitFor(() => expect(client.published).toHaveLength(count), WAIT);
    return [...client.published];
  }

  async function readAs(peer: TestPeer, publications: TestClient['published']): Promise<RelayJson[]> {
    const records: RelayJson[] = [];
    for (const { payload } of publications.filter(({ topic }) => topic === `${peer.id}/inbox`)) {
      const text = await peer.decrypt({ type: Number(payload['cipherType']), body: String(payload['msg']) });
      records.push(JSON.parse(text) as RelayJson);
    }
    return records;
  }

  async function tickOf({ messageId }: RelayJson): Promise<MessageStatus | undefined> {
    return (await db().messageStatusTable.getStatusListByMessageId(messageId)).at(0)?.messageStatus;
  }

  beforeEach(async () => {
    localStorage.setItem('max_sequence_id', '10');
    broker = new TestBroker();
    const unused = [ContactDirectory, GroupMemberDirectory, PreferenceDirectory, TeamDirectory];
    const groups = { getGroupMembersByGroupId: () => Promise.resolve(null) };
    const others = [{ provide: GroupDirectory, useValue: groups }, unused.map((provide) => ({ provide, useValue: {} }))];
    device = await TestDevice.registered([broker.providers, others]);
    [ben, phone] = [await TestPeer.register('ben'), await TestPeer.register(OWN.linkId)];
    for (const { user } of [ben, phone]) device.learn(user);
    device.learn({ ...(await TestPeer.register(OWN.userId, OWN.deviceId, OWN.linkId)).user, fullName: 'Ana Ruiz' });
    start();
  });

  afterEach(() => {
    device.get(ProtectedStorage).clear();
    localStorage.clear();
  });

  it('sends quick lines in order to every device, and keeps each copy until it is confirmed', async () => {
    const client = await broker.accept();
    const lines = ['one', 'two', 'three', 'four', 'five'];
    const [first] = await Promise.all(lines.map((line) => outgoing().sendText(WITH_BEN, line)));
    const copies = await published(client, 10);

    for (const peer of [ben, phone]) {
      expect(await readAs(peer, copies)).toMatchObject(
        lines.map((msg, index) => ({ msg, sequenceId: 11 + index, conversationRefId: '', receivers: ['ben'], fromLinkId: 'me' })),
      );
    }
    expect(await tickOf(first)).toBe(MessageStatus.pending);
    copies[0].confirm();
    await waitForTasks(9);
    expect(await tickOf(first)).toBe(MessageStatus.sent);
  });

  it('finishes after a restart exactly what was not confirmed, in the order of writing', async () => {
    const rows = await Promise.all(['one', 'two', 'three'].map((line) => outgoing().sendText(WITH_BEN, line)));
    const before = await published(await broker.accept(), 6);
    for (const copy of before.filter(({ topic }) => topic === 'me/inbox').slice(0, 1)) copy.confirm();
    await waitForTasks(5);

    device.restart();
    const publish = vi.spyOn(device.get(MessageService), 'publish');
    start();
    await vi.waitFor(() => expect(publish).toHaveBeenCalledTimes(3), WAIT);
    // Still without a line, and yet behind them.
    rows.push(await outgoing().sendText(WITH_BEN, 'four'));
    const copies = await published(await broker.accept(), 7);
    expect((await readAs(ben, copies)).map(({ msg }) => msg)).toEqual(['one', 'two', 'three', 'four']);
    expect((await readAs(phone, copies)).map(({ msg }) => msg)).toEqual(['two', 'three', 'four']);
    for (const { confirm } of copies) confirm();
    await waitForTasks(0);
    expect(await Promise.all(rows.map(tickOf))).toEqual(rows.map(() => MessageStatus.sent));
  });

  it('finishes after a restart the deletion of each chat, whatever becomes of another, and tells the others', async () => {
    const [, last] = await Promise.all(['one', 'two'].map((line) => outgoing().sendText(WITH_BEN, line)));
    for (const { confirm } of await published(await broker.accept(), 4)) confirm();
    await waitForTasks(0);
    const quoteJson = { quoteType: QuoteType.edited, deleteChat: true };
    const marker = { ...last, msg: '', modifyAt: Date.now(), quoteJson, deleteForOther: true };
    const orders = [{ ...marker, conversationRefId: 'another' }, marker].map((marker) => {
      const query = PendingTaskQuery.chatDeletion;
      return { id: `${marker.conversationRefId}_${query}`, query, marker } as const;
    });
    await db().pendingTaskTable.bulkPut([...device.get(MessageService).tasksOf(marker, WITH_BEN), ...orders]);

    device.restart();
    vi.spyOn(db(), 'deleteChatHistory').mockRejectedValueOnce(new Error('damaged'));
    start();
    const chat = device.get(ConversationListModel).getConversationById('ben')!;
    chat.updateLastMessageObj({ ...last, messageId: 'known by the list alone' }, true);
    await vi.waitFor(async () => expect(await db().messageTable.getAllMessages()).toEqual([]), WAIT);
    await vi.waitFor(() => expect(chat.lastMessageId).toBe(''), WAIT);
    const copies = await published(await broker.accept(), 2);
    expect((await readAs(ben, copies)).map((record) => quoteOf(record).deleteChat)).toEqual([true]);
  });

  it('does not count a repeated message as sent because one of its devices is gone', async () => {
    const row = await outgoing().sendText(WITH_BEN, 'hello');
    await published(await broker.accept(), 2);

    device.restart();
    device.directory.delete('ben');
    device.get(UserState).removeUserFromState('ben');
    start();
    const [copy] = await published(await broker.accept(), 1);
    await waitForTasks(1);
    expect(device.get(MqttConnectorService).messageStatusAlreadyUpdated).not.toContain(row.messageId);
    expect(await tickOf(row)).toBe(MessageStatus.pending);
    copy.confirm();
    await waitForTasks(0);
    expect(await tickOf(row)).toBe(MessageStatus.sent);
  });

  it('does not take the confirmation of a message for that of its edit', async () => {
    const client = await broker.accept();
    const row = await outgoing().sendText(WITH_BEN, 'frist');
    await published(client, 2);
    await outgoing().editText(WITH_BEN, row, 'first');
    const copies = await published(client, 4);
    for (const { confirm } of copies.slice(0, 2)) confirm();
    await outgoing().sendText(WITH_BEN, 'second');
    await waitForTasks(4);

    const [original, edit] = await readAs(ben, copies);
    expect(edit).toMatchObject({ messageId: row.messageId, sequenceId: 11, msg: 'first', headerText: 'Edited' });
    expect(edit.modifyAt).toBeGreaterThan(original.modifyAt);
    for (const { confirm } of copies.slice(2)) confirm();
    await waitForTasks(2);
  });

  it.each([false, true])(
    'sends of what waits only the last version, once to each device, and nothing that is gone (after a restart: %s)',
    async (isRestarted) => {
      const lines = ['frist', 'secret', 'gone'];
      const [typo, secret, gone] = await Promise.all(lines.map((line) => outgoing().sendText(WITH_BEN, line)));
      await outgoing().toggleReaction(WITH_BEN, secret, '👍');
      const firstClient = await broker.accept();
      await published(firstClient, 8);
      firstClient.cut();

      await outgoing().editText(WITH_BEN, typo, 'first');
      await outgoing().deleteMessages(WITH_BEN, [secret]);
      await device.get(MessageDeletionService).deleteSingleMessage(gone.messageId);
      await waitForTasks(4);
      if (isRestarted) {
        device.restart();
        start();
      }
      const client = await broker.accept();
      const copies = await published(client, 4);
      for (const peer of [ben, phone]) expect((await readAs(peer, copies)).map(({ msg }) => msg)).toEqual(['first', '']);
      for (const { confirm } of copies) confirm();
      await waitForTasks(0);
      expect(client.published).toHaveLength(4);
    },
  );

  it('gives a message its place among the others also when the program ends between its confirmation and that', async () => {
    const { messageId } = await outgoing().sendText(WITH_BEN, 'hello');
    const isOnItsWay = async () => (await db().messageTable.getById(messageId))?.isOnItsWay;
    const takesIn = vi.spyOn(device.get(InboxQueue), 'idle').mockReturnValue(new Promise(() => undefined));
    for (const { confirm } of await published(await broker.accept(), 2)) confirm();
    await vi.waitFor(() => expect(takesIn).toHaveBeenCalled(), WAIT);
    await waitForTasks(1);
    expect(await isOnItsWay()).toBe(true);

    device.restart();
    start();
    for (const { confirm } of await published(await broker.accept(), 1)) confirm();
    await waitForTasks(0);
    expect(await isOnItsWay()).toBe(false);
  });

  it.each([1, 2, 3, 4].flatMap((seed) => [WITH_BEN, CREW].map((chat) => [seed, chat.id, chat] as const)))(
    'brings the last version to every device, whatever is changed, cut off and restarted on the way (%i, %s)',
    async (seed, _, chat) => {
      let random = seed * 7919;
      const chance = () => (random = (random * 48_271) % 2_147_483_647) / 2_147_483_647;
      const { messageId } = await outgoing().sendText(chat, 'first');
      const stored = async () => (await db().messageTable.getById(messageId))!;
      const clients: TestClient[] = [];
      let isOnline = false;
      for (const change of ['second', 'third', 'fourth', 'deleted']) {
        if (!isOnline && chance() < 0.7) isOnline = !!clients.push(await broker.accept());
        const row = await stored();
        const isDeletion = change === 'deleted';
        const work = isDeletion ? outgoing().deleteMessages(chat, [row]) : outgoing().editText(chat, row, change);
        // Ended by the restart, it may never settle.
        if (chance() < 0.5) await work;
        else await new Promise((resolve) => setTimeout(resolve, 10 * chance()));
        if (isOnline) for (const { confirm } of clients.at(-1)!.published) if (chance() < 0.5) confirm();
        if (chance() < 0.3) continue;
        if (chance() < 0.5) {
          device.restart();
          start();
        } else if (isOnline) clients.at(-1)!.cut();
        else continue;
        isOnline = false;
      }
      if (!isOnline) clients.push(await broker.accept());
      await vi.waitFor(async () => {
        for (const { confirm } of clients.at(-1)!.published) confirm();
        expect(await db().pendingTaskTable.getAllPendingTask()).toEqual([]);
      }, WAIT);

      const { modifyAt, isOnItsWay } = await stored();
      expect(isOnItsWay).toBe(false);
      // A lost line has the same envelope sent again. Any other that uses its key anew could not be read.
      const envelopes = new Map(clients.flatMap(({ published }) => published).map((copy) => [copy.payload['msg'], copy]));
      for (const peer of [ben, phone]) {
        const versions = (await readAs(peer, [...envelopes.values()])).map((record) => record.modifyAt);
        expect(Math.max(...versions)).toBe(modifyAt);
      }
    },
    300_000,
  );

  it('keeps a receipt for several devices until each of them has it', async () => {
    const client = await broker.accept();
    const receipt = {
      id: 'm1_ben_ackPublish',
      query: PendingTaskQuery.ackPublish,
      topics: ['ben/read', 'ben-desk/read'],
    } as const;
    await device.get(PendingTasks).publishReceipts([{ ...receipt, topics: [...receipt.topics], payload: {} as AckPayload }]);
    (await published(client, 2))[0].confirm();

    const connector = device.get(MqttConnectorService);
    connector.destroy();
    connector.init();
    const repeated = await published(await broker.accept(), 2);
    for (const { confirm } of repeated) confirm();
    await waitForTasks(0);
  });

  it.each<[string, (row: RelayJson) => Promise<unknown>]>([
    ['was deleted', (row) => outgoing().deleteMessages(WITH_BEN, [row])],
    ['waits for its file', (row) => device.get(DbOperationService).messageTable.save({ ...row, uploadStatus: 'pending' })],
  ])('refuses the edit of a message that %s by now', async (reason, change) => {
    const row = await outgoing().sendText(WITH_BEN, 'frist');
    await change(row);
    await expect(outgoing().editText(WITH_BEN, row, 'first')).rejects.toThrow(reason);
  });

  it.each<[string, (row: RelayJson) => Promise<unknown>]>([
    ['note', (row) => outgoing().editNote(WITH_BEN, row.messageId, () => ({ title: 'Rope' }))],
    ['title', (row) => outgoing().editThreadTitle(WITH_BEN, row, 'Rope')],
  ])('fails the edit of a %s whose message cannot be read, and does not take it for deleted', async (_, edit) => {
    const [row] = await outgoing().send([await outgoing().draftNote(WITH_BEN, newNoteContent(OWN.linkId))], WITH_BEN);
    device.get(TestDatabase).failsWhen = ({ dbName }) => dbName === TableName.messageDB;
    await expect(edit(row)).rejects.toThrow();
  });

  it('leaves nothing of a deleted message, here or on the wire, and confirms the deletion anew', async () => {
    const client = await broker.accept();
    const secrets = { msg: 'secret', contentUrls: ['secret'], attachmentKey: 'secret', contentJson: { name: 'secret' } };
    const picture = await db().messageTable.save(
      testMessage(5, { ...secrets, conversationRefId: 'ben', contentType: MessageContentType.image }),
    );
    await db().mediaTable.save(picture, new Blob(['secret']), MediaType.content);
    device.get(MqttConnectorService).messageStatusAlreadyUpdated.add(picture.messageId);

    void outgoing().deleteMessages(WITH_BEN, [picture]);
    const closing = device.get(ClosingWork).done();
    const copies = await published(client, 2);
    const [sent] = await readAs(ben, copies);
    for (const { confirm } of copies) confirm();
    await closing; // as far as a quit waits
    const stored = await db().messageTable.getById(picture.messageId);
    expect([sent.msg, sent.nopush, quoteOf(sent).quoteType, stored?.msg]).toEqual(['', true, 'Deleted', 'Message was deleted']);
    expect(JSON.stringify([sent, stored])).not.toContain('secret');
    expect(await db().mediaTable.getMediaByID(`C_${picture.messageId}`)).toBeUndefined();
    expect(await tickOf(picture)).toBe(MessageStatus.sent);
  });

  it('quotes an own message of another device under the own name, and sends a large group one plain record', async () => {
    const client = await broker.accept();
    device.get(ConversationListModel).addOrUpdate(LARGE);
    const quoted = testMessage(5, { from: 'me', fromLinkId: 'me', senderName: 'You' });
    await outgoing().sendText(LARGE, 'as I said', { quoted });

    const [{ topic, payload }] = await published(client, 1);
    expect([topic, payload['msg'], payload['receivers'], payload['sortingId']]).toEqual([
      'large/ginbox',
      'as I said',
      ['large'],
      undefined,
    ]);
    expect(JSON.parse(String(payload['quoteJson']))).toMatchObject({ sourceMessageId: 'm005', sourceUserName: 'Ana Ruiz' });
  });

  it('sends what waits to whoever is in a small group when it leaves, also what a dead line has swallowed', async () => {
    const cleo = await TestPeer.register('cleo');
    device.learn(cleo.user);
    const firstClient = await broker.accept();
    await outgoing().sendText(CREW, 'nought');
    const swallowed = await outgoing().sendText(CREW, 'one');
    await outgoing().sendText(CREW, 'two');
    const receivers = ['crew'];
    expect(await readAs(ben, await published(firstClient, 6))).toMatchObject([
      { msg: 'nought', receivers },
      { msg: 'one', receivers },
      { msg: 'two', receivers },
    ]);
    firstClient.cut();
    await outgoing().sendText(CREW, 'three');
    await outgoing().editText(CREW, swallowed, 'first');

    device.get(ConversationListModel).addOrUpdate({ ...CREW, members: ['me', 'my-desk', 'cleo'] });
    const client = await broker.accept();
    const copies = await published(client, 8);
    for (const peer of [cleo, phone])
      expect((await readAs(peer, copies)).map(({ msg }) => msg)).toEqual(['nought', 'first', 'two', 'three']);
    // Encrypted anew at every lost line, it would soon be too many keys ahead of what the phone has read.
    const [before, now] = [firstClient, client].map(({ published }) => published.find(({ topic }) => topic === 'me/inbox'));
    expect(now?.payload).toEqual(before?.payload);
    copies.find(({ topic }) => topic === 'cleo/inbox')?.confirm();
    // The first message has left, and nobody who comes now gets it.
    await vi.waitFor(async () => {
      const tasks = await db().pendingTaskTable.getAllPendingTask();
      expect(tasks.flatMap((task) => ('missingAt' in task ? task.missingAt : []))).toEqual(['me']);
    }, WAIT);
    for (const { confirm } of copies) confirm();
    await waitForTasks(0);
    expect(client.published).toHaveLength(8);
  });

  it('sends what waits for a small group also when the account was out of it in between', async () => {
    await outgoing().sendText(CREW, 'one');
    const group = device.get(ConversationListModel).getConversationById('crew')!;
    group.removeGroupMembers('me');
    group.addGroupMembers(['me']);
    const answer = { members: ['me', 'ben'], memberVersion: 1 };
    vi.spyOn(device.get(GroupDirectory), 'getGroupMembersByGroupId').mockResolvedValue(answer);
    expect(await readAs(ben, await published(await broker.accept(), 2))).toMatchObject([{ msg: 'one' }]);
  });

  it('keeps the first words in a new small group until its people are in, also after a restart', async () => {
    const order = { id: 'crew_newGroup', groupId: 'crew', groupName: 'Crew', groupCategory: GroupCategory.small };
    await db().pendingTaskTable.save({ ...order, query: PendingTaskQuery.newGroup, memberIds: ['ben'] });
    const answer = { members: CREW.members, memberVersion: 1 };
    vi.spyOn(device.get(GroupDirectory), 'getGroupMembersByGroupId').mockResolvedValue(answer);
    await outgoing().sendText(CREW, 'hello');
    device.restart();
    start();
    const client = await broker.accept();
    await device.get(PendingTaskReplay).executePendingTask();
    await outgoing().sendText(WITH_BEN, 'elsewhere');
    await published(client, 2);

    await device.get(PendingTasks).finish(await device.get(PendingTasks).takeLeftOvers(PendingTaskQuery.newGroup));
    expect((await readAs(ben, await published(client, 4))).map(({ msg }) => msg)).toEqual(['elsewhere', 'hello']);
  });

  it('sends nothing into a group that was left meanwhile, and waits for one that is not loaded yet', async () => {
    device.get(ConversationListModel).addOrUpdate(LARGE);
    await outgoing().sendText(LARGE, 'too late');
    device.restart();
    start();
    const client = await broker.accept();
    await device.get(PendingTaskReplay).executePendingTask();
    await waitForTasks(1);

    device.get(ConversationListModel).addOrUpdate({ ...LARGE, members: ['ben'] });
    await device.get(PendingTaskReplay).executePendingTask();
    await waitForTasks(0);
    expect(client.published).toEqual([]);
  });

  it('sends in the clear only when the fresh record has no keys, and tries again while the directory is silent', async () => {
    const client = await broker.accept();
    device.learn((await TestPeer.register('cleo')).userWithoutKeys);
    device.isDirectoryDown = true;
    await outgoing().sendText({ id: 'cleo', type: 'oneToOne' }, 'hello');
    expect(await published(client, 1)).toMatchObject([{ topic: 'me/inbox' }]);

    device.isDirectoryDown = false;
    expect((await published(client, 2))[1]).toMatchObject({
      topic: 'cleo/inbox',
      payload: { msg: 'hello', conversationRefId: '' },
    });
  });

  it('rejects and sends nothing when it cannot be stored, but sends when only its tick is not', async () => {
    const client = await broker.accept();
    device.get(TestDatabase).failsWhen = ({ dbName }) => dbName === TableName.messageDB;
    await expect(outgoing().sendText(WITH_BEN, 'given back')).rejects.toThrow();
    device.get(TestDatabase).failsWhen = () => false;
    await waitForTasks(0);

    device.get(TestDatabase).failsWhen = ({ dbName }) => dbName === TableName.messageStatusDB;
    await outgoing().sendText(WITH_BEN, 'goes out');
    expect(await readAs(ben, await published(client, 2))).toMatchObject([{ msg: 'goes out' }]);
  });
});
