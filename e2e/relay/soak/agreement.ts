/** What the devices hold, compared with what was said. */
import {
  isThreadReply,
  isTombstone,
  MessageContentType,
  MessageStatus,
  type MessageStatusRecord,
  quoteOf,
  QuoteType,
  type ReactionRecord,
  type RelayJson,
} from '@core/records';
import { unreadCount } from '../../incoming/screen';
import { chooseInListMenu } from '../../support/chat-page';
import { seeded } from '../../support/signed-in';
import { storedRows } from '../observations';
import { CONVERSATIONS, PREFIX, type Said } from './talk';
import { type Desktop, idFor, type Phone } from './writers';

const { ana, cleo } = seeded;

/** Every device holds all that stands, each message once, in the same order and with the same reactions. */
export async function expectAgreement(said: Said[], phones: Phone[], desktops: Desktop[]): Promise<void> {
  const expected = CONVERSATIONS.map((id) =>
    said
      .filter(({ conversation }) => conversation === id)
      .map(({ text, reactions }) => lineOf(text, [...reactions]))
      .sort(),
  );
  await expect.poll(async () => (await linesOnPhone(phones[0])).map((lines) => lines.sort())).toEqual(expected);
  const inOrder = await linesOnPhone(phones[0]);
  for (const phone of phones) await expect.poll(() => linesOnPhone(phone), { message: phone.name }).toEqual(inOrder);
  for (const desktop of desktops) await expect.poll(() => linesOnDesktop(desktop), { message: desktop.name }).toEqual(inOrder);
}

/**
 * The columns show what is stored, with the ticks of a peer who has read everything. Cleo's replies in threads, which nobody
 * has opened, are unread, and the list counts nothing that is gone.
 */
export async function expectOnScreen(said: Said[], desktop: Desktop): Promise<void> {
  const { program, name: message } = desktop;
  const messages = await storedRows<RelayJson>(program.page, 'messages', 'orderId');
  // Only then does a conversation's row count its replies.
  await chooseInListMenu(program.page, 'Hide threads in sidebar');
  for (const id of CONVERSATIONS) {
    const here = said.filter(({ conversation }) => conversation === id);
    const texts = here.filter(({ kind }) => kind === 'text').map(({ text }) => text);
    const column = await desktop.open(id);
    const inOrder = messages.map(({ msg }) => msg).filter((text) => texts.includes(text));
    await expect.poll(async () => (await column.texts()).filter((text) => texts.includes(text)), { message }).toEqual(inOrder);

    // A receipt names no version, so one that overtakes an edit is lost to it.
    const unedited = here.filter(({ isEdited }) => !isEdited);
    for (const { text } of unedited.filter(({ author, kind }) => author.person === ana && kind === 'text')) {
      await expect.poll(() => column.statusOf(text), { message: `${message}, ${text}` }).toMatch(/^seen/);
    }
    const replies = here.filter(({ author, kind }) => author.person === cleo && kind === 'reply');
    await expect.poll(() => unreadIds(desktop, id), { message }).toEqual(expect.arrayContaining(replies.map(idOf)));
    expect(here.map(idOf), message).toEqual(expect.arrayContaining(await unreadIds(desktop, id)));
    await expect.poll(async () => (await unreadCount(program, id)) - (await unreadIds(desktop, id)).length, { message }).toBe(0);
  }
}

/** Each column, scrolled to its beginning, shows what the phone holds, in its order. */
export async function expectWholeHistory(phone: Phone, desktop: Desktop): Promise<void> {
  for (const id of CONVERSATIONS) {
    const history = await phone.history(id);
    const rows = history.filter((row) => row.contentType !== MessageContentType.reaction && !isThreadReply(row));
    const shown = await (await desktop.open(id)).idsFromBeginning();
    // The desktop on which a message was deleted says so.
    const deleted = (await storedRows<RelayJson>(desktop.program.page, 'messages')).filter(isTombstone).map(idOf);
    const standing = shown.filter((messageId) => !deleted.includes(messageId));
    expect([...standing].sort(), desktop.name).toEqual(rows.map(idOf).sort());
    // Each device writes the line about an event when it hears of it, be that before or after a message of the same moment.
    const messages = new Map(rows.filter(({ from }) => from).map(({ messageId, msg }) => [messageId, msg]));
    const texts = standing.flatMap((messageId) => messages.get(messageId) ?? []);
    expect(texts, desktop.name).toEqual([...messages.values()]);
  }
}

function linesOnPhone(phone: Phone): Promise<string[][]> {
  return Promise.all(
    CONVERSATIONS.map(async (id) => {
      const history = await phone.history(id);
      const reactions = history.filter(({ contentType }) => contentType === MessageContentType.reaction);
      return linesOf(history, (messageId) =>
        reactions
          .filter((each) => quoteOf(each).sourceMessageId === messageId)
          .map(({ fromLinkId, msg }) => `${fromLinkId} ${msg}`),
      );
    }),
  );
}

async function linesOnDesktop({ person, program: { page } }: Desktop): Promise<string[][]> {
  const messages = await storedRows<RelayJson>(page, 'messages', 'orderId');
  const reactions = (await storedRows<ReactionRecord>(page, 'reactions')).filter(({ type }) => type === QuoteType.replied);
  return CONVERSATIONS.map((id) =>
    linesOf(
      messages.filter(({ conversationRefId }) => conversationRefId === idFor(person, id)),
      (messageId) =>
        reactions
          .filter(({ sourceMsgId }) => sourceMsgId === messageId)
          .map(({ senderLinkId, text }) => `${senderLinkId} ${text}`),
    ),
  );
}

function linesOf(messages: RelayJson[], reactionsTo: (messageId: string) => string[]): string[] {
  return messages.filter(({ msg }) => msg.startsWith(PREFIX)).map(({ msg, messageId }) => lineOf(msg, reactionsTo(messageId)));
}

function lineOf(text: string, reactions: string[]): string {
  return [text, ...reactions.sort()].join(', ');
}

async function unreadIds({ program }: Desktop, conversation: string): Promise<string[]> {
  const rows = await storedRows<MessageStatusRecord>(program.page, 'msgStatus');
  return rows
    .filter(
      (row) => row.conversationRefId === conversation && row.userLinkId === ana && row.messageStatus === MessageStatus.delivered,
    )
    .map(idOf);
}

function idOf({ messageId }: { messageId: string }): string {
  return messageId;
}
