/*
 * Runs the scripted people against a test back end, with TestDesktop in the place of a real
 * client, signed in as Ana unless another person is given. Every test starts a back end of its
 * own, so nothing said in one is heard in another. Messages, receipts and events arrive in their
 * own time, so checks on them are retried through eventually, while a check that something has not
 * happened comes after a later event that has.
 */
import { createDecipheriv } from 'node:crypto';
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileTypeFromBuffer } from 'file-type';
import { type AckPayload, contentOf, quoteOf, type RelayJson } from '@core/records';
import type { CallRoom } from '../calls/call-rooms';
import type { Control } from '../control/control-client';
import { seeded } from '../seed/ids';
import { eventually, startTestBackend, TestDesktop } from '../testing/test-desktop';

const { ana, ben, benDesktop, cleo, design, allHands } = seeded;

/**
 * The stored file is the ciphertext followed by a GCM tag of 16 bytes, which is cut off and given
 * to the decipher. The tag must be set before final, which throws if it does not match, so a wrong
 * key or a changed byte fails the test.
 */
async function download({ attachmentKey, attachmentIV }: RelayJson, url: string): Promise<Buffer> {
  const stored = Buffer.from(await (await fetch(url)).arrayBuffer());
  const decipher = createDecipheriv('aes-256-gcm', Buffer.from(attachmentKey!, 'base64'), Buffer.from(attachmentIV!, 'base64'));
  return Buffer.concat([decipher.setAuthTag(stored.subarray(-16)).update(stored.subarray(0, -16)), decipher.final()]);
}

/**
 * The user ids of the devices that sent such a receipt for the message. They are sorted because
 * devices answer in no fixed order, and duplicates are kept, so a receipt sent twice would show.
 */
function readersOf(desktop: TestDesktop, { messageId }: RelayJson, ending = '/read'): string[] {
  return desktop
    .heard<AckPayload>(ending)
    .filter((receipt) => receipt.messageId === messageId)
    .map(({ from }) => from)
    .sort();
}

describe('the people', () => {
  it('greet a new desktop, acknowledge, type and answer, on every device and also after registering anew', async () => {
    const backend = await startTestBackend({ cleoGreets: true });
    const desktop = await TestDesktop.signIn(backend);
    // Waiting for the three greetings makes Ben's answer the fourth message, at index 3 below.
    await eventually(() => expect(desktop.messages.map(({ fromLinkId }) => fromLinkId)).toEqual([cleo, cleo, cleo]));

    const question = await desktop.write(ben, 'Are you there?');
    await eventually(() => expect(desktop.messages[3]).toMatchObject({ from: ben, conversationRefId: '', receivers: [ana] }));
    expect(desktop.messages[3].sequenceId).toBeGreaterThan(question.sequenceId);
    await eventually(() => expect(readersOf(desktop, question, '/delivered')).toEqual([ben, benDesktop]));
    // Both of Ben's devices report delivery, but reading is done on the phone alone, whose user id
    // is his link id.
    expect(readersOf(desktop, question)).toEqual([ben]);
    // The list must match in length too, so one typing notice is expected. Person.type sends just
    // one when the typing time is 800 milliseconds or less.
    expect(desktop.heard('/typing')).toMatchObject([{ fromLinkId: ben, groupId: '' }]);
    await eventually(async () => expect(await backend.control.received({ person: ben, on: 'desktop' })).toHaveLength(2));

    // The answer after this shows that Ben still reacts once his device has registered anew.
    await backend.control.switch('peer-device', 'anew');
    expect(await desktop.answerTo(ben, 'Still there?')).toMatchObject({ from: ben });
  });

  it('all read in a group, where one answers, in the thread that was written in', async () => {
    const backend = await startTestBackend();
    const desktop = await TestDesktop.signIn(backend);
    // These two topics are asked for by the test itself; without them it would hear neither the
    // read receipts of the group nor the message to all hands.
    await desktop.subscribe(`${design}/read`, `${allHands}/ginbox`);
    const reply = await desktop.write(design, { msg: 'In here', threadId: 'root', messageThreadId: 'root' });
    await eventually(() => expect(readersOf(desktop, reply)).toEqual([ben, cleo]));
    // Ben and Cleo both read, but speakerIn names a single member, so one answer comes and not
    // two.
    await eventually(() => expect(desktop.messages).toHaveLength(1));
    // Cleo is not signed in anywhere, so the others do not react to her message and the list stays
    // at two.
    await backend.control.write({ from: cleo, to: allHands, text: 'To all' });
    await eventually(() =>
      expect(desktop.messages).toMatchObject([{ from: ben, groupId: design, threadId: 'root' }, { msg: 'To all' }]),
    );
  });

  it('send files that decipher to what they claim to be', async () => {
    const desktop = await TestDesktop.signIn(await startTestBackend());
    // The word to say, the content type expected, the file type found in the deciphered bytes, and
    // the number of thumbnails.
    const kinds = [
      ['picture', 'Image', 'jpg', 1],
      ['video', 'Video', 'mp4', 1],
      ['gif', 'Giphy', 'gif', 1],
      ['voice', 'Voice', 'm4a', 0],
      ['file', 'File', 'pdf', 0],
      ['contact', 'Contact', 'vcf', 0],
    ] as const;
    for (const [word, contentType, extension, thumbnails] of kinds) {
      const message = await desktop.answerTo(cleo, word);
      const content = await download(message, message.contentUrls![0]);
      expect([message.contentType, (await fileTypeFromBuffer(content))?.ext, message.thumbUrls!.length]).toEqual([
        contentType,
        extension,
        thumbnails,
      ]);
      // The stated size is that of the plain file; what is stored is 16 bytes longer because of
      // the tag.
      expect(contentOf(message).size).toBe(content.length);
    }
    const link = await desktop.answerTo(cleo, 'link');
    expect((await fileTypeFromBuffer(await download(link, link.thumbUrls![0])))?.ext).toBe('jpg');
    // The name app.localhost is not resolved on every system, so the page is fetched by the
    // loopback address instead.
    expect(await (await fetch(link.msg.replace('app.localhost', '127.0.0.1'))).text()).toContain(contentOf(link).name);
  });

  it('obey the words about messages', async () => {
    const desktop = await TestDesktop.signIn(await startTestBackend());
    const say = (word: string) => desktop.answerTo(cleo, word);
    // The capital letter is deliberate: Person.react trims and lowers the text before it looks for
    // a word.
    expect((await say('Help')).msg).toContain('**unreact**');
    const reaction = await say('react');
    expect(quoteOf(reaction)).toMatchObject({ quoteType: 'Replied', contentText: reaction.msg, sourceMessageText: 'react' });
    // Taking a reaction back sends a record with the same message id and no text, not a new
    // message.
    expect(await say('unreact')).toMatchObject({ messageId: reaction.messageId, contentType: 'Reaction', msg: '' });
    expect(quoteOf(await say('quote')).sourceUserLinkId).toBe(ana);
    expect(await say('thread')).toMatchObject({ threadTitle: 'thread' });
    expect(await say('mention')).toMatchObject({ target: [ana] });
    // The task has to be Cleo's newest note when "done" is said, since that is the one she
    // changes. The change keeps the message id and moves the status from 0 to 1.
    const task = await say('task');
    const done = await say('done');
    expect([done.messageId, contentOf(task).taskStatus, contentOf(done).taskStatus]).toEqual([task.messageId, 0, 1]);
    // "Book club" is not among the names that words.ts gives to new groups, so this proves that
    // Cleo offered a group she already knew.
    expect((await say('invite')).msg).toMatch(/Book club: http:\/\/app\.localhost:\d+\/join\/[\w-]+$/);

    for (const [word, change] of [
      ['edit', 'Edited'],
      ['delete', 'Deleted'],
    ]) {
      const { messageId, sequenceId } = await say(word);
      await eventually(() => expect(quoteOf(desktop.messages.at(-1)!).quoteType).toBe(change));
      // The desktop holds two records under one message id, the first text and its change, and the
      // change keeps the sequence id, so the message stays in its place.
      expect(desktop.messages.filter((message) => message.messageId === messageId)).toMatchObject([{}, { sequenceId }]);
    }
  });

  it('put off reading, block, and catch up after being away', async () => {
    const backend = await startTestBackend();
    const desktop = await TestDesktop.signIn(backend);
    await desktop.write(cleo, 'later');
    const unread = await desktop.write(cleo, 'Unread');
    await eventually(() => expect(readersOf(desktop, unread, '/delivered')).toEqual([cleo]));
    // Not even "later" itself is read, because the conversation is put off before the receipt
    // would be sent.
    expect(desktop.heard('/read')).toEqual([]);
    await desktop.write(cleo, 'read');
    await eventually(() => expect(readersOf(desktop, unread)).toEqual([cleo]));

    await desktop.write(cleo, 'block');
    const prefs = () => backend.control.request({ person: cleo, method: 'GET', path: `/v2/userpref/user/${ana}` });
    // The person's own table is filled before the preference is requested, so once the preference
    // shows, the next message is certain to be ignored.
    await eventually(async () => expect((await prefs()).body).toMatchObject({ success: { blocked: true } }));
    const ignored = await desktop.write(cleo, 'Hello?');
    expect((await desktop.answerTo(cleo, 'unblock')).msg).toBe('I am listening again.');
    // Checked only after the answer to a later message, by which time a receipt for the ignored
    // one would have come.
    expect(readersOf(desktop, ignored, '/delivered')).toEqual([]);

    await backend.control.setOnline({ person: cleo, isOnline: false });
    // Written while Cleo is away, so she can obey it only if the message waits for her until she
    // connects.
    await desktop.write(cleo, 'many 3');
    await backend.control.setOnline({ person: cleo, isOnline: true });
    await eventually(() => expect(desktop.messages.at(-1)?.msg).toBe('Message 3 of 3'));
  });

  it('leave the answering to somebody who runs a desktop of theirs, for as long as it runs', async () => {
    const backend = await startTestBackend();
    const [desktop, bens] = [await TestDesktop.signIn(backend), await TestDesktop.signIn(backend, ben)];
    const unanswered = await desktop.write(ben, 'Is that you?');
    await eventually(() => expect(bens.messages.map(({ msg }) => msg)).toEqual(['Is that you?']));
    // With both connections closed Ben no longer counts as being at his screen, and the script
    // takes over again.
    await Promise.all([bens.persistent.endAsync(), bens.live.endAsync()]);
    expect(await desktop.answerTo(ben, 'Still there?')).toMatchObject({ from: ben });
    // The message that came while he was there is not taken up afterwards: the script had already
    // let it go.
    expect(readersOf(desktop, unanswered)).toEqual([]);
  });

  it('answer nothing that they have written themselves', async () => {
    const backend = await startTestBackend();
    const { control } = backend;
    const desktop = await TestDesktop.signIn(backend);
    // Ana stays signed in but is away from the screen. Ben therefore reacts to her, and nothing
    // but the check for her own messages keeps her script from answering what she writes.
    await Promise.all([desktop.persistent.endAsync(), desktop.live.endAsync()]);
    await control.switch('peer-device', 'second', { match: ana });
    await control.write({ from: ana, on: 'desktop', to: ben, text: 'Off now', count: 2 });
    const writers = async () => {
      const history = await control.history({ person: ana, conversation: ben });
      // Cuts off the seeded history. Until the first line is there, findIndex gives -1 and slice
      // leaves only the last message, which is too short for the check on two answers, so the wait
      // goes on.
      return history.slice(history.findIndex(({ msg }) => msg === 'Off now 1')).map(({ fromLinkId }) => fromLinkId);
    };
    await eventually(async () => expect((await writers()).slice(-2)).toEqual([ben, ben]));
    expect(await writers()).toEqual([ana, ana, ben, ben]);
  });

  it('go on sending what they were writing when the back end was killed', async () => {
    const [folder, left] = [1, 2].map(() => mkdtempSync(join(tmpdir(), 'velmora-')));
    onTestFinished(() => [folder, left].forEach((path) => rmSync(path, { recursive: true })));
    const { control } = await startTestBackend({ folder });
    const linesOf = async (from: Control, person: string) =>
      (await from.history({ person, conversation: design })).filter(({ msg }) => msg.startsWith('Line')).length;
    // Not awaited yet, so that the folder can be copied while lines may still be on their way out.
    const writing = control.write({ from: ben, to: design, text: 'Line', count: 100 });
    await eventually(async () => expect(await linesOf(control, ben)).toBe(100));
    // The copy is what a kill at this moment would leave on disk: all 100 lines are in Ben's own
    // history, however many have gone out.
    cpSync(folder, left, { recursive: true });
    await writing;

    const next = await startTestBackend({ folder: left });
    // Cleo is asked because her history fills only with what really reached her, while Ben's was
    // complete before the copy.
    await eventually(async () => expect(await linesOf(next.control, cleo)).toBe(100));
  });

  it('make a group, promote and remove the writer, call and hang up', async () => {
    const backend = await startTestBackend();
    const desktop = await TestDesktop.signIn(backend);
    const group = (await desktop.answerTo(ben, 'group')).groupId!;
    const obeyed = async (word: string, event: object) => {
      await desktop.write(group, word);
      await eventually(() => expect(desktop.events.at(-1)).toMatchObject(event));
    };
    // The order counts: "kick" comes last because it takes the desktop's user out of the group in
    // which the words are said.
    await obeyed('promote', { data: { target_user_id: ana, target_role: 'admin' } });
    await obeyed('rename', { data: { updated_fields: 'name' } });
    await obeyed('kick', { type: 'group_member_removed' });
    // In the design group the request is refused, and obey turns the refusal into an answer.
    expect((await desktop.answerTo(design, 'kick')).msg).toContain("I can't do that here");

    const lastRoom = () => desktop.heard<CallRoom>('/call_events').at(-1);
    const callBen = () => desktop.call('POST', '/voip/rooms', { conversation_id: ben, call_type: 'audio' });
    // The same checks run for a call that Ben begins and for one that the desktop begins; "hang
    // up" has to find the room in both cases.
    for (const begin of [() => desktop.write(ben, 'call'), callBen]) {
      await begin();
      await eventually(() =>
        expect(lastRoom()).toMatchObject({ room_type: 'peer-to-peer', participants: [{ status: 'CONNECTED' }] }),
      );
      expect((await desktop.call('GET', '/voip/in-progress-rooms')).body).toEqual({ rooms: [lastRoom()] });
      await desktop.write(ben, 'hang up');
      await eventually(() => expect(lastRoom()).toMatchObject({ sequence: 2, participants: [{ status: 'DISCONNECTED' }] }));
      expect((await desktop.call('GET', '/voip/in-progress-rooms')).body).toEqual({ rooms: [] });
    }
  });

  it('attack the desktop on order, and come in crowds', async () => {
    const backend = await startTestBackend();
    const { control } = backend;
    const desktop = await TestDesktop.signIn(backend);
    for (const act of ['markup', 'edit', 'delete', 'wipe', 'foreign-sender', 'foreign-group'] as const)
      await control.switch('hostile', act);
    // The markup act sends two messages and the other five send one each, which makes 7.
    await eventually(() => expect(desktop.messages).toHaveLength(7));
    // The records went to the desktops alone, so the history on Ana's phone keeps its length.
    expect(await control.history({ person: ana, conversation: ben })).toHaveLength(130);

    const { conversationIds } = await control.fill({ conversations: 300, messages: 9000 });
    // The 300 new conversations join the 7 that were there. The 9000 messages are spread evenly,
    // 30 to each, so the last one is "History 30".
    expect((await desktop.ask<unknown[]>({ queryType: 'CONVERSATION' })).payloads).toHaveLength(307);
    expect((await control.history({ person: ana, conversation: conversationIds[0] })).at(-1)?.msg).toBe('History 30');
  });
});
