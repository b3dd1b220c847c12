import type { Page } from 'playwright-core';
import type { EncryptedInboxEnvelope, RelayJson, RestUser } from '@core/records';
import { addressOf, readBundle } from '@relay/signal/index';
import { type Author, completed, type Draft } from '../../backend/device/drafts';
import { RestClient } from '../../backend/device/rest-client';
import { MAIN_PEOPLE, seeded } from '../../backend/seed/ids';
import type { Backend } from '../../backend/server';
import { TestDesktop } from '../../backend/testing/test-desktop';
import { storedRows } from '../relay/observations';

/** Dov knows nothing but the id of Ana's desktop, which the back end gives to whoever looks her up. */
export class Stranger {
  private constructor(
    private readonly backend: Backend,
    readonly device: TestDesktop,
    private readonly victimId: string,
  ) {}

  static async signIn(backend: Backend): Promise<Stranger> {
    const [{ userId }] = await backend.control.desktops();
    return new Stranger(backend, await TestDesktop.signIn(backend, seeded.dov), userId);
  }

  async sendInClear(record: RelayJson, to = this.victimId): Promise<string> {
    await this.device.publish(`${to}/inbox`, record);
    return record.messageId;
  }

  /** Each time in a new session. The fields are laid over the envelope, which may name anybody. */
  async sendEnciphered(record: RelayJson, fields: Partial<EncryptedInboxEnvelope> = {}, to = this.victimId): Promise<string> {
    const { signal, deviceId: sessionId } = this.device;
    const user = await this.device.get<RestUser>(`/v2/user/${to}?share-prekey=true`);
    const address = addressOf(to, user.device_id!);
    await signal.startSession(address, readBundle(user)!);
    const { type, body } = signal.encrypt(address, JSON.stringify(record));
    const { from, fromLinkId, messageId, sequenceId, receivers, groupId } = record;
    const named = { from, fromLinkId, messageId, sequenceId, receivers, groupId };
    await this.device.publish(`${to}/inbox`, { cipherType: type, msg: body, sessionId, ...named, ...fields });
    return messageId;
  }

  get author(): Author {
    return { userId: this.device.userId, linkId: seeded.dov, fullName: 'Dov Lindqvist' };
  }

  get rest(): RestClient {
    return new RestClient(this.backend.deployment, this.device.tokens.access_token);
  }

  publish(suffix: string, payload: object): Promise<void> {
    return this.device.publish(`${this.victimId}/${suffix}`, payload);
  }
}

export function authorOf(linkId: string, userId = linkId): Author {
  return { userId, linkId, fullName: MAIN_PEOPLE.find((person) => person.linkId === linkId)!.fullName };
}

/** As it travels to a person or a small group. */
export function recordOf(author: Author, conversationId: string, draft: Draft): RelayJson {
  const isGroup = ([seeded.design, seeded.weekend] as string[]).includes(conversationId);
  const placement = { conversationId, isGroup, sequenceId: 1_000_000, time: Date.now() };
  return { ...completed(draft, author, placement), conversationRefId: '' };
}

/** Of all stored messages. */
export async function textsAt(page: Page): Promise<string[]> {
  return (await storedRows<RelayJson>(page, 'messages')).map(({ msg }) => msg);
}

/** The ids of what has yet to be worked off, or to come from the phone. */
export async function waitingRows(page: Page, prefix: 'inbox_' | 'missed_'): Promise<string[]> {
  const rows = await storedRows<{ id: string }>(page, 'signalStore');
  return rows.map(({ id }) => id).filter((id) => id.startsWith(prefix));
}
