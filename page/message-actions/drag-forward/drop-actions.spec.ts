import { TestBed } from '@angular/core/testing';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import {
  contentOf,
  MessageContentType,
  MessageLayout,
  type NoteContentJson,
  quoteOf,
  QuoteType,
  type RelayJson,
} from '@core/records';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { testMessage } from '@db/testing/rows';
import { provideTestDatabase } from '@db/testing/test-database';
import { MessageOrderingControlService } from '@relay/connection/message-ordering-control.service';
import { OutgoingMessages } from '@relay/outgoing/outgoing-messages';
import { MessageThreadService } from '@relay/threads/message-thread.service';
import { Toasts } from '@ui/overlays';
import { DragOverlay } from './drag-overlay';
import type { ForwardTarget, MessageTarget } from './drag-records';
import { DropActions } from './drop-actions';

const AT = new MouseEvent('pointerup');
const TO_GROUP: ForwardTarget = { mode: 'forward', conversationId: 'group', columnId: null, threadId: null, name: 'Group' };
const onto = (mode: MessageTarget['mode'], id: string): MessageTarget => ({
  ...TO_GROUP,
  mode,
  threadId: id,
  targetMessageId: id,
  senderName: 'Ben',
});

let sent: RelayJson[];
let said: string[];
/** Runs before the copies are stored, and may fail or hold them. */
let beforeSend: () => unknown;
let whileAsked: () => unknown;

const store = (...messages: RelayJson[]) =>
  Promise.all(messages.map((message) => TestBed.inject(DbOperationService).messageTable.save(message)));
const drop = (messages: RelayJson[], target: ForwardTarget | MessageTarget) =>
  TestBed.inject(DropActions).copy(messages, target, AT);
const setGroup = (fields: object) => TestBed.inject(ConversationListModel).addOrUpdate({ id: 'group', type: 'group', ...fields });
const placeIn = ({ messageId, msg }: RelayJson) => ({ threadId: messageId, threadTitle: msg });
const attachmentOf = (threadId: string) => ({ threadId, layout: MessageLayout.note });

beforeEach(() => {
  [sent, said, beforeSend, whileAsked] = [[], [], () => undefined, () => undefined];
  let sequenceId = 100;
  const send = async (copies: RelayJson[]) => {
    await beforeSend();
    sent.push(...copies);
    return store(...copies);
  };
  const overlay: Pick<DragOverlay, 'ask' | 'showDragForwardConfirmation'> = {
    ask: async ({ mode }) => {
      await whileAsked();
      return { mode, includeAttachments: true };
    },
    showDragForwardConfirmation: ({ text }) => void said.push(text),
  };
  TestBed.configureTestingModule({
    providers: [
      provideTestDatabase(),
      DropActions,
      { provide: OutgoingMessages, useValue: { send } },
      { provide: MessageOrderingControlService, useValue: { getMaxSequenceId: () => Promise.resolve(sequenceId++) } },
      { provide: MessageThreadService, useValue: { placeIn } },
      { provide: DragOverlay, useValue: overlay },
      { provide: Toasts, useValue: { presentToast: (text: string) => said.push(text) } },
    ],
  });
  TestBed.inject(UserState).setCurrentUserId('me');
  TestBed.inject(UserState).setCurrentUserLinkId('me');
  setGroup({ members: ['me', 'ben'], groupOwner: 'ben' });
});

test('a copy keeps its quote and names its own source, but no thread, no followers and no order to delete', async () => {
  const quoteJson = { quoteType: QuoteType.forwarded, forwardedSourceMessageId: 'first', sourceMessageId: 'asked' };
  const contentJson: Partial<NoteContentJson> = { title: 'Plan', followers: ['ben'] };
  const messages = await store(
    testMessage(1, {
      quoteJson: { ...quoteJson, deleteChat: true },
      ...attachmentOf('root'),
      threadTitle: 'A secret',
      isContentExists: true,
    }),
    testMessage(2, { contentType: MessageContentType.note, contentJson }),
  );
  await drop(messages, TO_GROUP);

  expect(quoteOf(sent[0])).toEqual({ ...quoteJson, forwardedSourceMessageId: 'm001' });
  const place = { conversationRefId: 'group', groupId: 'group', isGroup: undefined, threadId: null, layout: undefined };
  expect(sent[0]).toMatchObject({ from: 'me', ...place });
  expect(JSON.stringify(sent[0])).not.toMatch(/secret|root|isContentExists/);
  expect(contentOf(sent[1])).toEqual({ title: 'Plan', followers: [] });
});

test('a message attached to its own attachment takes each attachment along once, and none that is gone or a call', async () => {
  const [root] = await store(
    testMessage(1),
    testMessage(2, attachmentOf('m001')),
    testMessage(3, attachmentOf('m002')),
    testMessage(4, { ...attachmentOf('m001'), quoteJson: { quoteType: QuoteType.deleted } }),
    testMessage(5, { ...attachmentOf('m001'), uploadStatus: 'failed' }),
    testMessage(6, { ...attachmentOf('m001'), contentType: MessageContentType.call }),
    testMessage(7, attachmentOf('m001')),
  );
  await drop([root], onto('attach', 'm002'));

  await expect.poll(() => sent.at(-1)?.msg).toBe('Text 7');
  expect(sent.map(({ msg, threadTitle }) => `${msg} under ${threadTitle}`)).toEqual([
    'Text 1 under Text 2',
    'Text 2 under Text 1',
    'Text 3 under Text 2',
    'Text 7 under Text 1',
  ]);
});

test.each<[ForwardTarget | MessageTarget, words: string]>([
  [TO_GROUP, 'Forward failed'],
  [onto('reply', 'm009'), 'Reply failed'],
  [onto('attach', 'm009'), 'Attach failed'],
])('what cannot be stored says so: $mode', async (target, words) => {
  const [, ...messages] = await store(testMessage(9), testMessage(1), testMessage(2));
  beforeSend = () => Promise.reject(new Error('No space'));
  await drop(messages, target);
  expect([sent, said]).toEqual([[], [words, words]]);
});

test.each<[string, group: object, ForwardTarget | MessageTarget, words: string | undefined]>([
  ['into a restricted group', { access_preset: 'restricted' }, TO_GROUP, 'Forwarding not allowed'],
  ['into a thread of a restricted group', { access_preset: 'restricted' }, { ...TO_GROUP, threadId: 'm009' }, undefined],
  ['onto a message of a group that was left', { members: ['ben'] }, onto('attach', 'm009'), 'Attach not allowed'],
  ['onto a message that is gone', {}, onto('reply', 'gone'), 'Reply target is no longer available'],
  ['into a conversation that is gone', {}, { ...TO_GROUP, conversationId: 'gone' }, 'Conversation unavailable'],
])('a drop %s', async (_name, group, target, words) => {
  const [message] = await store(testMessage(1), testMessage(9));
  setGroup(group);
  await drop([message], target);
  expect([sent.length, said.at(0)]).toEqual([words ? 0 : 1, words]);
});

test.each<[ForwardTarget | MessageTarget, words: string[]]>([
  [TO_GROUP, ['1 message could not be forwarded']],
  [onto('attach', 'm009'), ['1 message could not be attached']],
])('what was deleted since it was dropped stays behind, and a second drop is refused meanwhile: $mode', async (target, words) => {
  const [, ...messages] = await store(testMessage(9), testMessage(1), testMessage(2), testMessage(3));
  whileAsked = () => store({ ...messages[1], modifyAt: 50, quoteJson: { quoteType: QuoteType.deleted } });
  beforeSend = () => drop(messages, target);
  await drop(messages, target);
  expect([sent.map(({ msg }) => msg), said]).toEqual([
    ['Text 1', 'Text 3'],
    ['Forwarding in progress…', ...words],
  ]);
});
