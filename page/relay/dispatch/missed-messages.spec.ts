import { getUnprocessedMessages } from '@core/device/stored-keys';
import { QueryType, type RelayJson, RelayMessageType } from '@core/records';
import { eventually, TestDesktop } from '../incoming/testing/test-desktop';
import { OutgoingMessages } from '../outgoing/outgoing-messages';
import { MissedMessages } from './missed-messages';

describe('a message whose sender has signed out before anybody here could ask who it was', () => {
  let desk: TestDesktop;
  beforeEach(async () => (desk = await TestDesktop.start()));

  const fromGoneDesktop = (fields: Partial<RelayJson> = {}) => desk.message({ from: 'gone-desk', fromLinkId: 'ben', ...fields });
  const queries = () => desk.connector.publishToRelayUpstream.mock.calls.map(([query]) => query);

  async function answer(count: number, ...payloads: RelayJson[]): Promise<void> {
    await eventually(() => expect(queries()).toHaveLength(count));
    const { messageId, lastMessageId } = queries()[count - 1];
    const query = { messageId, lastMessageId, senderId: 'ana-desk', conversationRefId: 'ben' };
    await desk.fromPhone({ messageType: RelayMessageType.response, queryType: QueryType.message, ...query, payloads });
  }

  it('is taken when the phone holds it, however much has come since; a forged one stays out', async () => {
    await desk.receive(desk.message({ msg: 'Before' }));
    await desk.get(OutgoingMessages).sendText(desk.conversation('ben')!, 'Written while the old ones still arrive');
    const [honest, forged] = [fromGoneDesktop({ msg: 'Honest' }), fromGoneDesktop({ msg: 'Forged' })];
    await desk.receive(honest, forged);
    const since = Array.from({ length: 25 }, () => desk.message({ msg: 'Since' }));
    await desk.receive(...since);
    expect(getUnprocessedMessages()).toBe(2);

    await answer(1, ...since.toReversed());
    await answer(2, { ...honest, readUsers: '["ana"]' });
    await answer(3);
    await eventually(() => expect(getUnprocessedMessages()).toBe(0));
    expect(queries()[1].lastMessageId).toBe(since[0].messageId);
    expect((await desk.texts('ben')).slice(0, 2)).toEqual(['Before', 'Honest']);
    expect(desk.info.isReadByMe(honest.messageId)).toBe(true);
  });

  it('leaves no question for the next start when it is garbage, or comes again and again', async () => {
    const forged = fromGoneDesktop();
    await desk.receive(forged, forged, forged, forged);
    desk.get(MissedMessages).fetch({ msg: 'No record at all' });
    await answer(1);
    await answer(2);
    await eventually(() => expect(getUnprocessedMessages()).toBe(0));
  });

  it('does not have the phone send its whole history for the garbage of somebody who writes "in 1970"', async () => {
    await desk.receive(desk.message({ createAt: 0 }));
    desk.connector.publishToRelayUpstream.mockImplementation(() => {
      if (queries().length > 100) return;
      void answer(queries().length, ...Array.from({ length: 25 }, () => desk.message()));
    });
    await desk.receive(fromGoneDesktop());
    await eventually(() => expect(getUnprocessedMessages()).toBe(0));
    expect(queries()).toHaveLength(20);
  });

  it('still needs the right to write where it does', async () => {
    const intruder = fromGoneDesktop({ fromLinkId: 'dov', groupId: 'design' });
    await desk.receive(intruder);
    await answer(1, intruder);
    await eventually(() => expect(getUnprocessedMessages()).toBe(0));
    expect(await desk.texts('design')).toEqual([]);
  });
});
