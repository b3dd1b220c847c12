import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { MessageContentType, QueryType, QuoteType, RelayMessageType as Type } from '@core/records';
import { UserState } from '@core/state/user-state';
import { Directory } from '../directory';
import { PayloadProcessorService } from './payload-processor.service';
import { updateMessageAfterSyncFromMobile } from '../incoming/stored-form';
import { PreferenceDirectory } from '../directory';
import { eventually, TestDesktop } from '../incoming/testing/test-desktop';
import { ConversationService } from '../conversations/conversation.service';
import type { HistoryAnswer } from './phone-payloads';

let desk: TestDesktop;
beforeEach(async () => (desk = await TestDesktop.start()));

describe("the phone's list of conversations", () => {
  it('is asked for once, and taken only as the answer to that query for this device', async () => {
    const service = desk.get(ConversationService);
    const queries = () =>
      desk.connector.publishToRelayUpstream.mock.calls.filter(([{ messageType }]) => messageType === Type.query);
    service.publishConversationQueryToRelay();
    service.publishConversationQueryToRelay();
    desk.groups.set('weekend', { id: 'weekend', name: 'Weekend' });
    desk.preferences.set('ben', { pinned: true });
    const preferencesAsked = vi.spyOn(desk.get(PreferenceDirectory), 'getUserPreferencesV2');
    await desk.db.deleteChatHistory('weekend');
    const payloads = [
      { id: 'ben', type: 'oneToOne', lastMessageObj: desk.message({ msg: 'See you' }) },
      { id: 'weekend', type: 'group', lastMessageObj: desk.message({ groupId: 'weekend' }) },
      { id: 'gone', type: 'oneToOne' },
      null,
    ];
    const answer = {
      messageType: Type.response,
      queryType: QueryType.conversation,
      messageId: queries()[0][0].messageId,
      senderId: 'ana-desk',
      payloads,
    };

    for (const wrong of [{ messageId: 'other' }, { senderId: 'ana-laptop' }, { mobileAppVersion: undefined }]) {
      await desk.fromPhone({ ...answer, ...wrong });
    }
    expect([desk.conversation('ben'), desk.db.holdings().hasConversations]).toEqual([undefined, undefined]);

    await desk.fromPhone(answer);
    await eventually(async () => expect(await desk.db.conversationTable.getById('ben')).toMatchObject({ pinned: true }));
    expect(preferencesAsked.mock.calls).toEqual([['ben', 'user']]);
    await desk.restart();
    await desk.db.versionTable.readHoldings();
    desk.get(ConversationService).publishConversationQueryToRelay(true);
    const takenBack = desk.message();
    await desk.receive(takenBack, desk.change(takenBack, { quoteType: QuoteType.deleted }));
    expect([desk.conversation('ben')?.lastMessage, queries().length]).toEqual(['See you', 1]);
    expect(desk.conversation('weekend')).toMatchObject({ name: 'Weekend', lastMessage: '' });
  });

  it('hides what the person has hidden as soon as the back end says so, be it at the next start', async () => {
    desk.get(ConversationService).publishConversationQueryToRelay();
    const [[{ messageId }]] = desk.connector.publishToRelayUpstream.mock.calls;
    desk.preferences.set('ben', { archived: true });
    vi.spyOn(desk.get(PreferenceDirectory), 'getUserPreferencesV2').mockReturnValue(new Promise(() => undefined));
    const answer = { messageType: Type.response, queryType: QueryType.conversation, messageId, senderId: 'ana-desk' };
    await desk.fromPhone({ ...answer, payloads: [{ id: 'ben', type: 'oneToOne' }] });
    await desk.restart();
    await eventually(() => expect(desk.conversation('ben')!.archived).toBe(true));
  });

  it('brings the chat with a stranger while nobody can say who that is, and their name as soon as somebody can', async () => {
    desk.get(ConversationService).publishConversationQueryToRelay();
    const [[{ messageId }]] = desk.connector.publishToRelayUpstream.mock.calls;
    desk.isBackEndDown = true;
    const answer = { messageType: Type.response, queryType: QueryType.conversation, messageId, senderId: 'ana-desk' };
    const lastMessageObj = desk.message({ from: 'eve-desk', msg: 'See you' });
    await desk.fromPhone({ ...answer, payloads: [{ id: 'eve', type: 'oneToOne', lastMessageObj }] });
    expect(desk.conversation('eve')).toMatchObject({ name: 'Unknown Contact', lastMessage: 'See you' });
    desk.isBackEndDown = false;
    await desk.restart();
    await eventually(() => expect(desk.conversation('eve')).toMatchObject({ name: 'Eve', lastMessage: 'See you' }));
  });
});

describe("the phone's history", () => {
  it("carries other people's messages, loses only what cannot be read, and holds nothing up to learn who wrote them", async () => {
    let answerLookUp!: (linkId: string) => void;
    const lookUp = new Promise<string>((resolve) => (answerLookUp = resolve));
    vi.spyOn(desk.get(Directory), 'getLinkIdFromUserId').mockReturnValue(lookUp);
    const answers: HistoryAnswer[] = [];
    desk.get(PayloadProcessorService).messageResponsePayload$.subscribe((answer) => answers.push(answer));
    const reply = desk.message({ from: 'dov', fromLinkId: '', messageThreadId: 'root', absoluteFilePath: '/etc/passwd' });
    const payloads = [{ cipherType: 1, msg: JSON.stringify(reply) }, { cipherType: 1, msg: '' }, desk.message({ from: '' })];
    const answer = { messageType: Type.response, queryType: QueryType.message, groupRefId: 'design', payloads };
    await desk.fromPhone({ ...answer, senderId: 'ana-laptop' });
    await desk.fromPhone({ ...answer, senderId: 'ana-desk' });
    answerLookUp('dov');

    const records = [{ fromLinkId: 'dov', threadId: 'root', conversationRefId: 'design' }, { contentType: 'System Message' }];
    await eventually(() => expect(answers).toMatchObject([{ itemCount: 3, payloads: records }]));
    const row = updateMessageAfterSyncFromMobile(answers[0].payloads[0]);
    expect([row.sortingId?.split('_')[0], row.absoluteFilePath]).toEqual(['root', undefined]);
    expect(updateMessageAfterSyncFromMobile(reply, { ...row, msg: 'Edited since', modifyAt: row.modifyAt + 1 }).msg).toBe(
      'Edited since',
    );
  });
});

describe('what the phone sends unasked', () => {
  it('adds a call to its conversation, neither unread nor acknowledged, and nothing else', async () => {
    const inbox = { messageType: Type.inbox, conversationRefId: 'ben' };
    await desk.fromPhone({ ...inbox, payloads: [desk.message()] });
    await desk.fromPhone({ ...inbox, payloads: [desk.message({ contentType: MessageContentType.call })] });
    expect([await desk.texts('ben'), desk.conversation('ben')?.unreadCount, desk.published]).toEqual([[''], 0, []]);
  });

  it('deletes conversations, when it comes from the own account', async () => {
    await desk.receive(desk.message());
    await desk.fromPhone({ messageType: Type.conversation, senderId: 'ben', deletedConversations: ['ben'] });
    expect(await desk.texts('ben')).toHaveLength(1);
    await desk.fromPhone({ messageType: Type.conversation, deletedConversations: ['ben'] });
    expect([await desk.texts('ben'), desk.conversation('ben')]).toEqual([[], undefined]);
  });

  it('keeps a deleted group out of the list, which the back end goes on naming, until somebody writes there', async () => {
    const listed = () => desk.get(ConversationListModel).uiList.map(({ id }) => id);
    await desk.receive(desk.message({ groupId: 'design' }));
    expect(listed()).toEqual(['design']);
    await desk.fromPhone({ messageType: Type.conversation, deletedConversations: ['design'] });
    await desk.restart();
    desk.get(ConversationListModel).addOrUpdate({ id: 'design', name: 'Design' });
    expect([listed(), await desk.texts('design')]).toEqual([[], []]);
    await desk.receive(desk.message({ groupId: 'design' }));
    expect(listed()).toEqual(['design']);
  });

  it('renames a contact on all devices, and gives the own name back when it leaves the address book', async () => {
    await desk.receive(desk.message());
    const names = () => [desk.conversation('ben')?.name, desk.get(UserState).getUserFromState('ben-desk')?.fullName];
    await desk.fromPhone({ messageType: Type.users, payloads: [{ id: 'ben', fullName: 'Benny', hasInContact: 1 }] });
    expect(names()).toEqual(['Benny', 'Benny']);
    await desk.fromPhone({ messageType: Type.users, payloads: [{ id: 'ben', fullName: 'Benny', hasInContact: 0 }] });
    expect(names()).toEqual(['Ben', 'Ben']);
  });
});
