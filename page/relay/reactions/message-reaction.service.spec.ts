import { MessageContentType, QuoteType, type RelayJson } from '@core/records';
import { eventually, TestDesktop } from '../incoming/testing/test-desktop';
import { OutgoingMessages } from '../outgoing/outgoing-messages';
import { MessageReactionService } from './message-reaction.service';
import { removalOf } from './reaction-rules';

let desk: TestDesktop;
let message: RelayJson;
beforeEach(async () => {
  desk = await TestDesktop.start();
  message = desk.message();
  await desk.receive(message);
});

const reaction = (emoji: string, from = 'ben-desk') =>
  desk.message({
    from,
    conversationRefId: 'ben',
    contentType: MessageContentType.reaction,
    msg: emoji,
    quoteJson: { quoteType: QuoteType.replied, sourceMessageId: message.messageId, sourceUserLinkId: 'ben', contentText: emoji },
  });

async function shown(): Promise<string[]> {
  const reactions = desk.get(MessageReactionService);
  await reactions.processMessageReactionSummaryBulk([message]);
  return [...reactions.getReactionFromState(message.messageId).usersReaction].map(
    ([emoji, people]) => `${emoji} ${[...people].sort().join()}`,
  );
}

describe('reactions', () => {
  it('of the user toggle, and a removal goes out under the id of what it takes back', async () => {
    const toggle = (record: RelayJson) =>
      desk.get(MessageReactionService).storeReactionToDBAsync(record, desk.conversation('ben')!);
    const first = reaction('👍', 'ana-desk');
    await desk.receive(reaction('👍'));
    expect(await shown()).toEqual(['👍 ben']);
    await toggle(first);
    expect(await shown()).toEqual(['👍 ana,ben']);

    await toggle(reaction('👍', 'ana-desk'));
    expect(await shown()).toEqual(['👍 ben']);
    const sent = () => desk.published.filter(({ topic }) => topic === 'ben/inbox').map(({ payload }) => payload);
    await eventually(() => expect(sent()).toMatchObject(['👍', ''].map((msg) => ({ messageId: first.messageId, msg }))));
    await desk.restart();
    expect(await shown()).toEqual(['👍 ben']);
    expect(await desk.texts('ben')).toEqual([message.msg]);
  });

  it.each([
    ['its author', 'ben-desk', 'ben-desk'],
    ['the user, here', 'ana-desk', 'ana-laptop'],
  ])('to a message that %s has deleted do not bring its text back', async (_, deleter, author) => {
    message = desk.message({ from: author, receivers: ['ben'], conversationRefId: 'ben' });
    const [early, late] = [reaction('🎉'), reaction('👍')];
    await desk.receive(message, early);
    expect(desk.conversation('ben')!.lastMessage).toContain('reacted 🎉');
    if (deleter === author) await desk.receive(desk.change(message, { quoteType: QuoteType.deleted }));
    else await desk.get(OutgoingMessages).deleteMessages(desk.conversation('ben')!, [message]);
    await desk.receive(late);
    expect(await shown()).not.toContain('👍 ben');
    expect(desk.conversation('ben')!.lastMessage).not.toContain('reacted');
  });

  it.each([
    ['on off', []],
    ['off on', []],
    ['on off on', []],
    ['on off again off', ['👍 ben']],
    ['again on off', ['👍 ben']],
    ['on again off', ['👍 ben']],
  ])('end the same however they arrive: %s', async (order, expected) => {
    const on = reaction('👍');
    const records: Record<string, RelayJson> = { on, off: removalOf(reaction('👍'), on.messageId), again: reaction('👍') };
    await shown();
    await desk.receive(...order.split(' ').map((name) => records[name]));
    expect(await shown()).toEqual(expected);
  });
});
