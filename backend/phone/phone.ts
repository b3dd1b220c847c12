/*
 * Turns what the device hears into history, and the history into answers. Messages and receipts
 * are applied as they come, group events first become system lines, and upstream queries go to
 * `answer`, which replies with a pong, the contacts, the conversations or one page of messages.
 * Replies and pushes leave through `tell`, which fills in sender, id and version. Changes made on
 * the phone itself, such as a saved contact or a logged call, are stored first and told
 * afterwards.
 */
import { randomUUID } from 'node:crypto';
import {
  type EventPayload,
  EventType,
  groupEventLines,
  isOwnEntry,
  lineIdOf,
  type MarkAsUnreadPayload,
  MessagePayloadType,
  type PhoneContact,
  type PhoneConversation,
  QueryType,
  type RelayJson,
  RelayMessageType,
  type RelayPayload,
} from '@core/records';
import type { PhoneFault } from '../control/switches';
import { callLine, systemMessage } from '../device/drafts';
import { type ScriptedDevice, takesReceipts } from '../device/scripted-device';
import type { Stage } from '../device/stage';
import type { Table } from '../store';
import { History, type HistoryEntry } from './history';

const PAGE_SIZE = 25;
const VERSION = 'android_9.0.0';
const OLD_VERSION = 'android_0.1.0';
const LATE_PONG = 10_500;
/**
 * Milliseconds: `pong` takes them off the time, so the phone's clock seems a minute slow.
 */
const CLOCK_ERROR = 60_000;

/** An account's phone: keeps the history and the address book, and answers its desktops. It reads nothing by itself. */
export class Phone {
  readonly history: History;
  readonly contacts: Table<PhoneContact>;

  constructor(
    readonly device: ScriptedDevice,
    private readonly stage: Stage,
    /** Whether a test has ordered that fault now. */
    private readonly suffers: (fault: PhoneFault) => boolean,
  ) {
    this.history = new History(stage.store, this.linkId);
    this.contacts = stage.store.table(`address-book/${this.linkId}`);
    device.on('message', (message) => this.history.apply(message));
    device.on('receipt', (receipt) => this.history.note(receipt));
    // Events and queries may wait for user data, so a message that comes meanwhile can enter the
    // history before an earlier event's line.
    device.on('event', (event) => void stage.play(this.noteEvent(event)));
    device.on('upstream', (payload) => void stage.play(this.answer(payload)));
  }

  private get linkId(): string {
    return this.device.author.linkId;
  }

  /** Tells the back end how far the history reaches, after messages were put there that never passed the relay. */
  async reportSequence(): Promise<void> {
    await this.device.rest.get(`/v2/messaging/sequence?cid=${this.stage.sequenceId}`);
  }

  /** Sends a read receipt for all that no own device has read there. */
  async read(conversationId: string): Promise<void> {
    const own = await this.ownDevices();
    // One own device among the readers is enough to leave a message out.
    const unread = this.history
      .of(conversationId)
      .filter(
        ({ message, read }) =>
          message.fromLinkId !== this.linkId && takesReceipts(message) && !read.some((id) => own.includes(id)),
      );
    // `of` gives the newest first; turned round, the receipts start with the oldest. The entries
    // change in `note`, when the device reports a receipt.
    await Promise.all(unread.reverse().map(({ message }) => this.device.acknowledge(message, MessagePayloadType.ackRead)));
  }

  async saveContact(contact: PhoneContact): Promise<void> {
    this.contacts.set(contact.id, contact);
    await this.tell({ messageType: RelayMessageType.users, payloads: [contact] });
  }

  async deleteConversation(conversationId: string): Promise<void> {
    // The history also remembers the ids, so a late copy of a deleted message isn't stored again.
    this.history.deleteConversation(conversationId);
    await this.tell({ messageType: RelayMessageType.conversation, deletedConversations: [conversationId] });
  }

  async markUnread(messageId: string): Promise<void> {
    const message = this.history.find(messageId);
    if (!message) throw new Error('no such message');
    // Takes off the account's own ids alone; other people's receipts stay.
    this.history.noteUnread(messageId, await this.ownDevices());
    // A message outside a thread is told with its conversation's id as `threadId`.
    const { conversationRefId: conversationId, threadId } = message;
    const payloads: MarkAsUnreadPayload = {
      messageId,
      conversationId,
      threadId: threadId || conversationId,
      linkId: this.linkId,
    };
    await this.tell({ messageType: RelayMessageType.markAsUnread, messageId, payloads });
  }

  /** Writes the line of a call that was made on the phone: from the other person when `isIncoming`. */
  async logCall(conversationId: string, isIncoming: boolean, hasVideo: boolean): Promise<RelayJson> {
    const isGroup = !!this.device.addressBook.knownGroup(conversationId);
    // `false` for an outgoing or a group call. Spreading `false` adds no fields, so the line then
    // stays as `callLine` and `complete` make it.
    const caller = isIncoming && !isGroup && { from: conversationId, fromLinkId: conversationId, receivers: [this.linkId] };
    const senderName = (caller && this.contacts.get(conversationId)?.fullName) || this.device.author.fullName;
    const line = this.device.complete({ ...callLine(hasVideo), ...caller, senderName }, conversationId, isGroup);
    this.history.apply(line);
    await this.tell({
      messageType: isIncoming ? RelayMessageType.inbox : RelayMessageType.outbox,
      conversationRefId: isGroup ? '' : conversationId,
      groupRefId: isGroup ? conversationId : '',
      payloads: [line],
    });
    return line;
  }

  private async ownDevices(): Promise<string[]> {
    // Awaited first, as `knownDevicesOf` reads what the address book has by then.
    await this.device.addressBook.fetchContacts();
    return [this.linkId, ...this.device.addressBook.knownDevicesOf(this.linkId)];
  }

  private async answer(query: RelayPayload): Promise<void> {
    const { messageType, queryType, messageId, senderId } = query;
    // Stands before the faults, so it takes effect even on a silent phone. An id that the history
    // lacks changes nothing.
    if (messageType === RelayMessageType.markAsUnread) return this.history.noteUnread(messageId ?? '', await this.ownDevices());
    if (messageType !== RelayMessageType.ping && messageType !== RelayMessageType.query) return;
    if (this.suffers('silent')) return;
    if (messageType === RelayMessageType.ping) return this.pong(query);
    // After the ping, so that this fault leaves pongs working while queries go unanswered.
    if (this.suffers('pong-only')) return;
    // The query's own `messageId` and `senderId` go back with the answer in place of those that
    // `tell` would fill in, so the asker can match the two.
    const response = { messageType: RelayMessageType.response, queryType, messageId, senderId };
    if (queryType === QueryType.contact) await this.tell({ ...response, payloads: this.contacts.values() });
    if (queryType === QueryType.conversation) await this.tell({ ...response, payloads: this.conversations() });
    if (queryType !== QueryType.message) return;
    const { conversationRefId, groupRefId, lastMessageId } = query;
    await this.tell({ ...response, conversationRefId, groupRefId, lastMessageId, ...(await this.pageFor(query)) });
  }

  private async pong({ messageId, senderId }: RelayPayload): Promise<void> {
    if (this.suffers('late-pong')) await this.stage.pause(LATE_PONG);
    // Taken after the pause, so a late pong still carries the time of its sending.
    const timestamp = Date.now() - (this.suffers('clock-off') ? CLOCK_ERROR : 0);
    await this.tell({ messageType: RelayMessageType.pong, messageId, senderId, timestamp }, 'relay/live_downstream');
  }

  private conversations(): PhoneConversation[] {
    const groupIds = this.device.addressBook.knownGroups.map(({ group_id }) => group_id);
    // Groups without messages are listed too, with time 0 and thus at the end. The set keeps an id
    // found in both sources from appearing twice.
    const list = [...new Set([...this.history.conversationIds, ...groupIds])].map((id): PhoneConversation => {
      const lastMessageObj = this.history.lastInMainLine(id);
      // The last message's `groupId` still marks a group that the address book doesn't know.
      const type = groupIds.includes(id) || lastMessageObj?.groupId ? 'group' : 'oneToOne';
      return {
        id,
        type,
        lastMessageObj,
        lastMsgUpdateTime: lastMessageObj?.createAt ?? 0,
        modifyAt: lastMessageObj?.modifyAt ?? 0,
      };
    });
    return list.sort((a, b) => b.lastMsgUpdateTime! - a.lastMsgUpdateTime!);
  }

  private async pageFor({
    groupRefId,
    conversationRefId,
    lastMessageId,
    senderId,
  }: RelayPayload): Promise<Partial<RelayPayload>> {
    const entries = this.history.of(groupRefId || conversationRefId || '');
    // One past the last message sent: if that stands at index 24, the next page starts at 25. An
    // unknown id gives -1 + 1 = 0, which the next line tells from a first ask by looking at
    // `lastMessageId`.
    const start = lastMessageId ? entries.findIndex(({ message }) => message.messageId === lastMessageId) + 1 : 0;
    const page = lastMessageId && start === 0 ? [] : entries.slice(start, start + PAGE_SIZE).map(historyRecord);
    if (page.length === 0 && this.suffers('empty-last-page')) return { payloads: [] };
    // Afresh, since the asker may have registered anew a moment ago. Only own devices get the history.
    const asker = await this.device.addressBook.fetchUser(senderId ?? '');
    // False when the asker isn't found or belongs to another account; the query then ends as
    // `NOT_FOUND`, even with 'plain-items' ordered.
    const seal = asker?.link_id === this.linkId && (await this.device.sealerFor(asker.user_id));
    if (!seal || page.length === 0 || this.suffers('not-found')) return { responseStatus: 'NOT_FOUND' };
    if (this.suffers('plain-items')) return { payloads: page };
    const items = page.map(seal);
    // 25 items give index 12, a single one index 0. `with` copies the array, so the other items go
    // out intact.
    const middle = Math.floor(items.length / 2);
    return { payloads: this.suffers('broken-item') ? items.with(middle, { ...items[middle], msg: 'MwoA' }) : items };
  }

  private async noteEvent(event: EventPayload): Promise<void> {
    const { group_id: conversationId, target_user_id: target, updated_by: actor } = event.data;
    if (!conversationId) return;
    // Before the group is looked up, as a deleted group may no longer be known.
    if (event.type === EventType.groupDeleted) return this.history.deleteConversation(conversationId);
    const { addressBook } = this.device;
    const group = addressBook.knownGroup(conversationId);
    if (!group) return;
    const users = await Promise.all([actor, target].flatMap((id) => (id ? addressBook.user(id) : [])));
    const names = new Map(users.flatMap((user) => (user ? [[user.link_id, user.full_name]] : [])));
    // The name saved in the phone's contacts wins over the person's own.
    const nameOf = (linkId: string) => this.contacts.get(linkId)?.fullName ?? names.get(linkId);
    const named = { name: group.group_name, description: group.description, ackEnabled: group.ack_enabled ?? true };
    const texts = groupEventLines(event, named, { ownLinkId: this.linkId, nameOf });
    const placement = { conversationId, isGroup: true, sequenceId: this.stage.sequenceId, time: event.time ?? Date.now() };
    const isEntry = isOwnEntry(event, this.linkId);
    // An event can give several lines or none, so each line's id comes from the event and the
    // index.
    for (const [index, text] of texts.entries())
      this.history.apply({ ...systemMessage(lineIdOf(event, index), text, placement), isEntry });
  }

  private tell(payload: RelayPayload, suffix: 'relay/downstream' | 'relay/live_downstream' = 'relay/downstream'): Promise<void> {
    // 'no-version' wins over 'old-version'. The result is set last in the payload, so no caller
    // can override it.
    const mobileAppVersion = this.suffers('no-version') ? undefined : this.suffers('old-version') ? OLD_VERSION : VERSION;
    const usual = { queryType: QueryType.empty, messageId: randomUUID(), senderId: this.linkId, linkId: this.linkId };
    return this.device.publish(suffix, this.linkId, { ...usual, ...payload, mobileAppVersion });
  }
}

function historyRecord({ message, read, delivered }: HistoryEntry): RelayJson {
  // The reader lists travel as JSON text, '[]' when nobody has read; the stored message itself
  // stays unchanged.
  return { ...message, readUsers: JSON.stringify(read), deliveredUsers: JSON.stringify(delivered) };
}
