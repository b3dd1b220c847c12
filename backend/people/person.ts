import { MessageContentType, MessagePayloadType, quoteOf, QuoteType, type RelayJson } from '@core/records';
import { beside, type Draft } from '../device/drafts';
import { type ScriptedDevice, takesReceipts } from '../device/scripted-device';
import type { Stage } from '../device/stage';
import type { Phone } from '../phone/phone';
import type { Table } from '../store';
import { smallTalk } from './small-talk';
import { obey } from './words';

/** How far a person goes with a message: all the way to an answer, to the read receipt, or only to the delivery receipt. */
export type Manner = 'answers' | 'reads' | 'receives';

/** What a person has to know of the others. */
export interface Company {
  /** Somebody has signed in to that account. Scripted people react to these alone, so they never talk among themselves. */
  isSignedIn(linkId: string): boolean;
  /** A desktop of that account is running: its owner answers, and not the script. */
  isAtScreen(linkId: string): boolean;
  /** The one member who answers in that group. */
  speakerIn(groupId: string, asker: Person): string | undefined;
  /** Milliseconds of typing before an answer. */
  typingTime: number;
}

const TYPING_INTERVAL = 800;
const PRESENCE_INTERVAL = 30_000;

/** Somebody with a phone, and perhaps desktops, who reads, types, answers and obeys a few words. */
export class Person {
  readonly desktops: ScriptedDevice[] = [];
  /** The link ids of the people whose messages get neither receipt nor answer. */
  readonly blocked: Table<true>;
  /** Conversations that are read only when the person is told to. */
  readonly putOff = new Set<string>();

  constructor(
    readonly phone: Phone,
    readonly stage: Stage,
    private readonly company: Company,
    public manner: Manner,
  ) {
    this.blocked = stage.store.table(`blocked/${this.linkId}`);
    this.device.acknowledges = (message) => !this.isBlocked(message);
    this.device.on('message', (message) => void stage.play(this.react(message)));
  }

  /** The phone's, on which the person does everything. */
  get device(): ScriptedDevice {
    return this.phone.device;
  }

  get linkId(): string {
    return this.device.author.linkId;
  }

  async start(): Promise<void> {
    await this.comeOnline();
    void this.stage.play(this.stayPresent());
  }

  async addDesktop(desktop: ScriptedDevice): Promise<void> {
    desktop.acknowledges = this.device.acknowledges;
    this.desktops.push(desktop);
    await desktop.connect();
  }

  async comeOnline(): Promise<void> {
    await Promise.all([this.device, ...this.desktops].map((device) => device.connect()));
    await this.device.publishPresence();
  }

  async goOffline(): Promise<void> {
    await Promise.all([this.device, ...this.desktops].map((device) => device.disconnect()));
  }

  async type(conversationId: string, milliseconds: number, threadId: string | null = null): Promise<void> {
    for (let left = milliseconds; left > 0; left -= TYPING_INTERVAL) {
      await this.device.publishTyping(conversationId, threadId);
      await this.stage.pause(Math.min(left, TYPING_INTERVAL));
    }
  }

  /** Writes where the message stands: in its conversation, and in its thread if it is in one. */
  async answer(message: RelayJson, draft: Draft | string): Promise<RelayJson> {
    const fields = typeof draft === 'string' ? { msg: draft } : draft;
    const [sent] = await this.device.send(message.conversationRefId, [{ ...beside(message), ...fields }]);
    return sent;
  }

  private async react(message: RelayJson): Promise<void> {
    const { company, manner } = this;
    const conversationId = message.conversationRefId;
    const isMine = message.fromLinkId === this.linkId;
    const isForMe = !isMine && company.isSignedIn(message.fromLinkId ?? '') && !company.isAtScreen(this.linkId);
    if (!isForMe || !takesReceipts(message) || manner === 'receives') return;
    const isNew = quoteOf(message).quoteType !== QuoteType.edited;
    const word = isNew && message.contentType === MessageContentType.text ? message.msg.trim().toLowerCase() : '';
    if (this.isBlocked(message) && word !== 'unblock') return;
    const isSpeaker = manner === 'answers' && (!message.groupId || company.speakerIn(message.groupId, this) === this.linkId);
    if (isSpeaker && word === 'later') this.putOff.add(conversationId);
    if (word === 'read') this.putOff.delete(conversationId);
    if (this.putOff.has(conversationId)) return;

    if (isSpeaker && isNew) await this.type(conversationId, company.typingTime, beside(message).threadId);
    else await this.stage.pause(manner === 'reads' ? 0 : company.typingTime);
    if (!this.device.isOnline) return;
    await this.device.acknowledge(message, MessagePayloadType.ackRead);
    if (isSpeaker && isNew && !(await obey(word, this, message))) await this.answer(message, smallTalk(message));
  }

  private isBlocked(message: RelayJson): boolean {
    return !message.groupId && !!this.blocked.get(message.fromLinkId ?? '');
  }

  private async stayPresent(): Promise<never> {
    for (;;) {
      await this.stage.pause(PRESENCE_INTERVAL);
      await this.device.publishPresence();
    }
  }
}
