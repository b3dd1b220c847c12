/*
 * Queues lines of past conversations and then, in one commit, sorts them by time, numbers them on
 * from the stage's sequence id and puts a copy into the history of each given phone whose owner
 * took part. Writing and noting a group's creation only queue; no phone sees a line before the
 * commit. Messages that take receipts are entered as read in the same step, in the histories and
 * in the counts.
 */
import { randomUUID } from 'node:crypto';
import { generateMessageOrderId, type RelayJson, updatePayloadBeforePublishing } from '@core/records';
import { completed, type Draft, systemMessage } from '../device/drafts';
import { takesReceipts } from '../device/scripted-device';
import type { Group } from '../directory/groups';
import type { Stage } from '../device/stage';
import type { Phone } from '../phone/phone';
import type { Services } from '../services';

/** Writes a past that never passed the relay straight into the phones, as read by everybody. */
export class Chronicle {
  private readonly lines: { message: RelayJson; people: string[] }[] = [];

  constructor(
    private readonly services: Services,
    private readonly stage: Stage,
  ) {}

  /** The conversation is named as the author sees it. The record gets its sequence id when it is committed. */
  write(linkId: string, conversationId: string, time: number, draft: Draft | string): RelayJson {
    const group = this.services.groups.find(conversationId);
    const author = { userId: linkId, linkId, fullName: this.services.accounts.nameOf(linkId) };
    const placement = { conversationId, isGroup: !!group, sequenceId: 0, time };
    const message = completed(typeof draft === 'string' ? { msg: draft } : draft, author, placement);
    // Outside a group the people are the writer and the other one. The Set makes them one person
    // when somebody writes to themselves.
    this.lines.push({ message, people: group?.members ?? [...new Set([linkId, conversationId])] });
    return message;
  }

  noteCreation({ id, owner, members }: Group, time: number): void {
    const placement = { conversationId: id, isGroup: true, sequenceId: 0, time };
    const begin = (who: string, people: string[]) =>
      this.lines.push({ message: systemMessage(randomUUID(), `${who} created the group`, placement), people });
    // Two lines with separate readers: the owner reads "You", the others the owner's name.
    begin('You', [owner]);
    begin(
      this.services.accounts.nameOf(owner),
      members.filter((linkId) => linkId !== owner),
    );
  }

  /** Numbers all lines by their time, and puts each into those of the phones whose owners took part. */
  async commit(phones: Phone[]): Promise<void> {
    // Nothing is awaited between this reading and raiseSequenceId below, so two commits cannot
    // hand out the same numbers. With the stage at 100, the first line gets 101.
    let { sequenceId } = this.stage;
    // Emptying the queue keeps a second commit from writing the lines again. Lines of equal time
    // keep the order in which they were written.
    for (const { message: line, people } of this.lines.splice(0).sort((a, b) => a.message.createAt - b.message.createAt)) {
      const message = updatePayloadBeforePublishing({ ...line, sequenceId: ++sequenceId });
      const orderId = generateMessageOrderId(sequenceId, message.createAt);
      const read = takesReceipts(message) ? people.filter((linkId) => linkId !== message.fromLinkId) : [];
      if (read.length > 0) this.services.counts.set(message.messageId, { groupId: message.groupId, read, delivered: [] });
      for (const { history, device } of phones.filter((phone) => people.includes(phone.device.author.linkId))) {
        // Between two people each phone files the line under the other one: what Ben writes to Ana
        // lies under Ana in his phone and under Ben in hers. A group has one id for all.
        const conversationRefId =
          message.groupId || message.fromLinkId === device.author.linkId ? message.conversationRefId : message.fromLinkId!;
        history.put({ message: { ...message, conversationRefId, orderId }, read, delivered: read });
      }
    }
    this.stage.raiseSequenceId(sequenceId);
    await Promise.all(phones.map((phone) => phone.reportSequence()));
  }
}
