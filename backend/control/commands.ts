import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import type { AckPayload, RelayJson } from '@core/records';
import { attachment, type AttachmentKind } from '../device/attachments';
import { deletionOf, type Draft, editOf, inThreadOf, reactionTo } from '../device/drafts';
import { RestError } from '../device/rest-client';
import type { ScriptedDevice } from '../device/scripted-device';
import { refuse } from '../http/exchange';
import type { Cast } from '../people/cast';
import { attack } from '../people/hostile';
import type { Manner } from '../people/person';
import type { Filler } from '../seed/fill';
import { seeded } from '../seed/ids';
import type { Services } from '../services';
import type { HostileAct, Switch, SwitchName, SwitchValues } from './switches';

const PATIENCE_MS = 2000;

/** A person by link id; it acts on the phone unless `on` says otherwise. */
interface Actor {
  person: string;
  on?: 'phone' | 'desktop';
}

/** `conversation` is a group's id or the other person's link id. */
interface InConversation extends Actor {
  conversation: string;
}

interface OnMessage extends Actor {
  messageId: string;
}

interface Writing {
  from: string;
  /** A person's link id or a group's id. */
  to: string;
  on?: Actor['on'];
  text?: string;
  /** That many messages, with " 1", " 2" … after the text. */
  count?: number;
  /** The root's id. */
  threadId?: string;
  attach?: AttachmentKind;
  /** Laid over the record. */
  fields?: Draft;
}

export interface DesktopStatus {
  userId: string;
  linkId: string;
  isOnline: boolean;
  /** Publications that it has not confirmed yet. */
  queueLength: number;
}

/** What a test can order. Each public member is a path of the control address and takes one JSON record. */
export class Commands {
  readonly #services: Services;
  readonly #cast: Cast;
  readonly #filler: Filler;

  constructor(services: Services, cast: Cast, filler: Filler) {
    this.#services = services;
    this.#cast = cast;
    this.#filler = filler;
  }

  async switch(order: Switch): Promise<void> {
    const { switches, relay } = this.#services;
    const { name, value, match } = order as { [Name in SwitchName]: Switch<Name> }[SwitchName];
    if (name === 'cut') return this.#cut(value);
    if (name === 'end-session') return this.#endSession(value, match);
    if (name === 'peer-device') return this.#changeDevices(match ?? seeded.ben, value);
    if (name === 'hostile') return void (await this.hostile({ act: value }));
    if (name === 'many') return void (await this.fill(value));
    if (name === 'hold' && value !== true) {
      switches.reset(name);
      return relay.release(value);
    }
    switches.set(name === 'file' && value === 'forbidden-once' ? { ...order, times: 1 } : order);
    if (name === 'offline') this.#cut(value);
  }

  /** Takes back one switch, or all. */
  reset({ name }: { name?: SwitchName } = {}): void {
    this.#services.switches.reset(name);
    if (!name || name === 'hold') this.#services.relay.release('in-order');
  }

  clearLog(): void {
    this.#services.log.clear();
  }

  /** The signed-in desktops, in the order of their first sign-in. */
  desktops(): DesktopStatus[] {
    const { accounts, relay } = this.#services;
    return accounts.realDesktops().map((device) => {
      return {
        userId: device.userId,
        linkId: device.linkId,
        isOnline: relay.isOnline(device),
        queueLength: relay.queueLength(device),
      };
    });
  }

  /** Done when the relay has every copy. `from` may be Ana, who then writes on her phone. */
  async write({ from, to, on, text = 'Message', count, threadId, attach, fields }: Writing): Promise<RelayJson[]> {
    const device = await this.#deviceOf({ person: from, on });
    const thread = threadId ? inThreadOf(await this.#messageOf({ person: from, messageId: threadId })) : {};
    const file = attach && (await attachment(device.rest, to, attach));
    const texts = count === undefined ? [text] : Array.from({ length: count }, (_, index) => `${text} ${index + 1}`);
    return device.send(
      to,
      texts.map((msg) => ({ msg, ...thread, ...file, ...fields })),
    );
  }

  edit(order: OnMessage & { text: string }): Promise<RelayJson> {
    return this.#follow(order, (message) => editOf(message, { msg: order.text }));
  }

  delete(order: OnMessage): Promise<RelayJson> {
    return this.#follow(order, deletionOf);
  }

  react(order: OnMessage & { emoji: string }): Promise<RelayJson> {
    return this.#follow(order, (message) => reactionTo(message, order.emoji));
  }

  /** Read receipts for all that the person has not read there. */
  async read({ person, conversation }: InConversation): Promise<void> {
    await (await this.#cast.person(person)).phone.read(conversation);
  }

  /** Done when the typing has ended. */
  async type({ person, conversation, milliseconds }: InConversation & { milliseconds: number }): Promise<void> {
    const typist = await this.#cast.person(person);
    await typist.device.addressBook.fetchContacts();
    await typist.type(conversation, milliseconds);
  }

  async behave({ person, manner }: { person: string; manner: Manner }): Promise<void> {
    (await this.#cast.person(person)).manner = manner;
  }

  /** For all of the person's scripted devices. */
  async setOnline({ person, isOnline }: { person: string; isOnline: boolean }): Promise<void> {
    await (await this.#cast.person(person))[isOnline ? 'comeOnline' : 'goOffline']();
  }

  /** What the device has deciphered in this run, in the order of arrival. */
  async received(actor: Actor): Promise<RelayJson[]> {
    return (await this.#deviceOf(actor)).received;
  }

  async receipts(actor: Actor): Promise<AckPayload[]> {
    return (await this.#deviceOf(actor)).receipts;
  }

  /** What the person's phone holds of the conversation, oldest first, with edits and deletions applied. */
  async history({ person, conversation }: InConversation): Promise<RelayJson[]> {
    const entries = (await this.#cast.person(person)).phone.history.of(conversation);
    return entries.map(({ message }) => message).reverse();
  }

  /** Any request to the REST API in the person's name: groups, roles, profile, preferences, calls. */
  async request(order: Actor & { method: string; path: string; body?: object }): Promise<{ status: number; body?: unknown }> {
    try {
      return { status: 200, body: await (await this.#deviceOf(order)).rest.request(order.method, order.path, order.body) };
    } catch (error) {
      if (error instanceof RestError) return { status: error.status };
      throw error;
    }
  }

  /** In the address book of the person's phone. */
  async saveContact({ person, contact, fullName }: { person: string; contact: string; fullName: string }): Promise<void> {
    const { phone } = this.#services.accounts.get(contact);
    this.#services.accounts.addContact(person, contact);
    await (await this.#cast.person(person)).phone.saveContact({ id: contact, fullName, phone, hasInContact: 1, isSignedUp: 1 });
  }

  /** On the person's phone. */
  async deleteConversation({ person, conversation }: InConversation): Promise<void> {
    await (await this.#cast.person(person)).phone.deleteConversation(conversation);
  }

  /** On the person's phone. */
  async markUnread({ person, messageId }: OnMessage): Promise<void> {
    await (await this.#cast.person(person)).phone.markUnread(messageId);
  }

  /** A call that was made on the person's phone. */
  async logCall(order: InConversation & { isIncoming?: boolean; hasVideo?: boolean }): Promise<RelayJson> {
    const { person, conversation, isIncoming = true, hasVideo = false } = order;
    return (await this.#cast.person(person)).phone.logCall(conversation, isIncoming, hasVideo);
  }

  setInvitation({ group, isEnabled }: { group: string; isEnabled: boolean }): void {
    this.#services.groupActions.setInvitation(group, isEnabled);
  }

  deleteGroup({ group }: { group: string }): void {
    this.#services.groupActions.delete(group);
  }

  async deleteAccount({ person }: { person: string }): Promise<void> {
    await this.setOnline({ person, isOnline: false });
    this.#services.accountActions.delete(person);
  }

  /** Like the switch of that name, and gives the records that were sent. */
  hostile({ act }: { act: HostileAct }): Promise<RelayJson[]> {
    const victims = this.desktops().filter(({ linkId }) => linkId === seeded.ana);
    return attack(
      this.#cast,
      act,
      victims.map(({ userId }) => userId),
    );
  }

  /** Like the switch "many", and gives the new ids. */
  fill(amounts: SwitchValues['many']): ReturnType<Filler['fill']> {
    return this.#filler.fill(amounts);
  }

  /** "History 1" to "History n", into Ana's phone alone, after all that is there. */
  addHistory({ conversation, count }: { conversation: string; count: number }): Promise<void> {
    return this.#filler.addHistory([conversation], count);
  }

  async #deviceOf({ person, on }: Actor): Promise<ScriptedDevice> {
    const { device, desktops } = await this.#cast.person(person);
    return on === 'desktop' ? (desktops.at(-1) ?? refuse(400, 'the person has no scripted desktop')) : device;
  }

  /** What was written a moment ago may still be on its way to the phone. */
  async #messageOf({ person, messageId }: OnMessage): Promise<RelayJson> {
    const { history } = (await this.#cast.person(person)).phone;
    for (let wait = 0; wait < PATIENCE_MS && !history.find(messageId); wait += 10) await sleep(10);
    return history.find(messageId) ?? refuse(400, 'the phone holds no such message');
  }

  async #follow(order: OnMessage, draftFor: (message: RelayJson) => Draft): Promise<RelayJson> {
    const message = await this.#messageOf(order);
    return (await (await this.#deviceOf(order)).send(message.conversationRefId, [draftFor(message)]))[0];
  }

  #cut(service: SwitchValues['offline']): void {
    if (service === 'broker' || service === 'all') this.#services.relay.cut();
    if (service === 'channel' || service === 'all') this.#services.countsChannel.cut();
  }

  #endSession(way: SwitchValues['end-session'], userId?: string): void {
    const { accounts, accountActions, push } = this.#services;
    for (const device of accounts.realDesktops().filter((desktop) => desktop.userId === (userId ?? desktop.userId))) {
      if (way === 'push') push.expireSession(device);
      else accountActions.announceExpiry(device);
    }
  }

  async #changeDevices(linkId: string, change: SwitchValues['peer-device']): Promise<void> {
    const { accounts, accountActions } = this.#services;
    const { device } = await this.#cast.person(linkId);
    if (change === 'second') return this.#cast.addDesktop(linkId, randomUUID());
    if (change === 'anew') return device.registerAnew();
    const phone = accounts.device(linkId)!;
    const { bundle } = phone.registration!;
    const forged = bundle && { ...bundle, signed_prekey_signature: Buffer.alloc(64, 1).toString('base64') };
    accountActions.replaceBundle(phone, { 'no-pre-key': bundle, 'no-bundle': undefined, 'broken-bundle': forged }[change]);
  }
}
