/*
 * Drives the simulated phone through a signed-in test desktop and a control handle that acts for
 * the other people and for ana, the phone's owner. The three tests cover lists and paging over the
 * seeded data, later changes to a group's history, and pushes and ordered faults. Each test starts
 * its own backend. Effects that arrive through the relay are awaited with `eventually`, while
 * answers to `ask` are checked at once.
 */
import { type AckPayload, type PhoneContact, type PhoneConversation, type RelayJson, type RelayPayload } from '@core/records';
import { seeded } from '../seed/ids';
import { eventually, startTestBackend, TestDesktop } from '../testing/test-desktop';

const { ana, ben, cleo, design } = seeded;

/** Page by page, as a desktop scrolls. */
async function wholeHistory(desktop: TestDesktop, place: Record<string, string>): Promise<RelayJson[][]> {
  const pages: RelayJson[][] = [];
  for (;;) {
    // Empty for the first ask, which makes the phone start at the newest message; later the last
    // id of the page before, since pages run from new to old.
    const lastMessageId = pages.at(-1)?.at(-1)?.messageId ?? '';
    const { payloads, responseStatus } = await desktop.ask<RelayJson[]>({ queryType: 'MESSAGE', lastMessageId, ...place });
    // The phone answers so when nothing is left: with 130 messages, the seventh ask starts at
    // index 130 and finds none.
    if (responseStatus === 'NOT_FOUND') return pages;
    const messages: RelayJson[] = [];
    for (const item of payloads!) messages.push(await desktop.read(item));
    pages.push(messages);
  }
}

describe('the phone', () => {
  it('answers a new desktop with contacts, conversations and the history in full pages', async () => {
    const desktop = await TestDesktop.signIn(await startTestBackend());

    const pong = await desktop.ask({ messageType: 'PING' });
    expect(pong).toMatchObject({ messageType: 'PONG', mobileAppVersion: 'android_9.0.0' });

    const contacts = await desktop.ask<PhoneContact[]>({ queryType: 'CONTACT' });
    expect(contacts.senderId).toBe(desktop.userId);
    expect(contacts.payloads!.map(({ fullName, isSignedUp }) => `${fullName} ${isSignedUp}`)).toEqual([
      'Ben Ode 1',
      'Cleo Marsh 1',
      'Edie Ruiz 0',
    ]);

    const list = (await desktop.ask<PhoneConversation[]>({ queryType: 'CONVERSATION' })).payloads!;
    // Sorted by the time of the last main-line message, newest first, so the order depends on the
    // seeded times.
    expect(list.map(({ id }) => id)).toEqual([ben, design, seeded.launch, seeded.weekend, cleo, seeded.allHands, ana]);
    expect(list[1]).toMatchObject({ type: 'group', lastMessageObj: { groupId: design, msg: 'Then in they go.' } });

    const pages = await wholeHistory(desktop, { conversationRefId: ben });
    expect(pages.map((page) => page.length)).toEqual([25, 25, 25, 25, 25, 5]);
    const sequenceIds = pages.flat().map(({ sequenceId }) => sequenceId);
    expect(sequenceIds).toEqual(sequenceIds.toSorted((a, b) => b - a));
    expect(pages[0][0]).toMatchObject({ fromLinkId: ben, readUsers: JSON.stringify([ana]) });
    expect(await desktop.get('/v2/messaging/sequence?cid=0')).toEqual({ sequence_id: sequenceIds[0] });
    // An id that the history doesn't hold must not fall back to the first page.
    expect((await desktop.ask({ queryType: 'MESSAGE', conversationRefId: ben, lastMessageId: 'x' })).responseStatus).toBe(
      'NOT_FOUND',
    );
  });

  it('keeps what happens later, with edits, deletions, readers and group events, and reads nothing by itself', async () => {
    const backend = await startTestBackend({ manner: 'reads' });
    const { control } = backend;
    const desktop = await TestDesktop.signIn(backend);
    const own = await desktop.write(design, 'Mine');
    // `first` is edited below and `second` deleted, so both ways of changing a stored message run
    // in one history.
    const [first, second] = await control.write({ from: ben, to: design, text: 'Line', count: 2 });
    await control.edit({ person: ben, messageId: first.messageId, text: 'Changed' });
    await control.write({ from: ana, to: design, threadId: second.messageId, text: 'About it' });
    await control.delete({ person: ben, messageId: second.messageId });
    await desktop.call('PUT', `/v2/group/${design}`, { group_name: 'Shapes' });

    await eventually(async () => {
      // Newest first. The reply comes ahead of the group's line although it was written before the
      // rename, as places follow `standsAfter` and not arrival.
      const [reply, line, edited, mine] = (await wholeHistory(desktop, { groupRefId: design }))[0];
      expect(line).toMatchObject({ contentType: 'System Message', messageId: desktop.events[0].id });
      expect(reply).toMatchObject({ msg: 'About it', threadTitle: 'Message was deleted' });
      // `apply` stores an edit with empty reader lists.
      expect(edited).toMatchObject({ messageId: first.messageId, msg: 'Changed', readUsers: '[]' });
      expect(mine.messageId).toBe(own.messageId);
      expect(JSON.parse(mine.readUsers!)).toEqual(expect.arrayContaining([ben, cleo]));
    });
    expect(desktop.heard('/read')).toEqual([]);

    await control.read({ person: ana, conversation: design });
    // The array must match in length too, so exactly one receipt goes out: `second` is gone, and
    // `own` and the reply come from ana herself.
    await eventually(() => expect(desktop.heard<AckPayload>('/read')).toMatchObject([{ from: ana, messageId: first.messageId }]));
  });

  it('tells its desktops what is done on it, and fails as ordered', async () => {
    const backend = await startTestBackend();
    const { control } = backend;
    const desktop = await TestDesktop.signIn(backend);
    await control.saveContact({ person: ana, contact: ben, fullName: 'Benny' });
    const call = await control.logCall({ person: ana, conversation: ben });
    await control.markUnread({ person: ana, messageId: call.messageId });
    await control.deleteConversation({ person: ana, conversation: cleo });
    // One push for each of the four orders, in the same order. The call has no thread, so its
    // `threadId` falls back to the conversation's id.
    await eventually(() =>
      expect(desktop.heard<RelayPayload>('downstream')).toMatchObject([
        { messageType: 'USERS', payloads: [{ id: ben, fullName: 'Benny' }] },
        { messageType: 'INBOX', conversationRefId: ben, payloads: [{ contentType: 'Call', fromLinkId: ben }] },
        { messageType: 'MARK_AS_UNREAD', payloads: { conversationId: ben, threadId: ben } },
        { messageType: 'CONVERSATION', deletedConversations: [cleo] },
      ]),
    );

    await control.switch('phone', 'no-version', { times: 1 });
    expect((await desktop.ask({ messageType: 'PING' })).mobileAppVersion).toBeUndefined();
    await control.switch('phone', 'broken-item', { times: 1 });
    const items = (await desktop.ask<RelayJson[]>({ queryType: 'MESSAGE', conversationRefId: ben })).payloads!;
    // `allSettled` lets the intact items be read beside the damaged one; in a page of 25 that is
    // the one at index 12.
    const outcomes = await Promise.allSettled(items.map((item) => desktop.read(item)));
    expect(outcomes.filter(({ status }) => status === 'rejected')).toHaveLength(1);
  });
});
