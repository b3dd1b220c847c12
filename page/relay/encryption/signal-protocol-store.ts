import { inject, Injectable } from '@angular/core';
import type { User } from '@core/records';
import { addressOf, type KeyPair, type Opening, type Peer, type ReceiverKeys, type Registration } from '../signal';
import { SealedRows } from './sealed-rows';

const IDENTITY = 'identityKey';
const REGISTRATION_ID = 'registrationId';
const PRE_KEY = '25519KeypreKey';
const SIGNED_PRE_KEY = '25519KeysignedKey';
const SESSION = 'session';
const RETIRED = 'retiredSession';
const OUTDATED = 'outdated';

/** What the directory named for an address until its registration ended. */
export type FormerHolder = Partial<Pick<User, 'linkId' | 'identity_public_key'>>;

interface RetiredPeer {
  readonly deviceId: number;
  readonly peer: Peer;
  /** The person whose device it was. */
  readonly linkId?: string;
}

/** This device's keys, and its sessions with other devices. Await `open` first; a change is durable after `flush`. */
@Injectable({ providedIn: 'root' })
export class SignalProtocolStore {
  private readonly rows = inject(SealedRows);

  open(): Promise<void> {
    return this.rows.open();
  }

  flush(): Promise<void> {
    return this.rows.flush();
  }

  /** Drops all that the store holds: nothing of a former identity can be used under a new one. */
  storeRegistration({ identityKeyPair, registrationId, signedPreKey, preKeys }: Registration): void {
    for (const id of [...this.rows.ids(), ...this.rows.unreadableIds.splice(0)]) this.rows.remove(id);
    this.rows.put(IDENTITY, identityKeyPair);
    this.rows.put(REGISTRATION_ID, registrationId);
    this.rows.put(SIGNED_PRE_KEY + signedPreKey.keyId, signedPreKey.keyPair);
    for (const [keyId, keyPair] of Object.entries(preKeys)) this.rows.put(PRE_KEY + keyId, keyPair);
  }

  hasIdentity(): boolean {
    return this.rows.get(IDENTITY) !== undefined;
  }

  /** The own identity, with the pre-keys that the opening asks for. */
  loadOwnKeys(opening?: Opening): ReceiverKeys {
    const identityKeyPair = this.rows.get<KeyPair>(IDENTITY);
    const registrationId = this.rows.get<number>(REGISTRATION_ID);
    if (!identityKeyPair || registrationId === undefined) throw new Error('The device has no Signal identity');
    const keyOf = (prefix: string, keyId?: number) =>
      keyId === undefined ? {} : { [keyId]: this.rows.get<KeyPair>(prefix + keyId) };
    return {
      identityKeyPair,
      registrationId,
      signedPreKeys: keyOf(SIGNED_PRE_KEY, opening?.signedPreKeyId),
      preKeys: keyOf(PRE_KEY, opening?.preKeyId),
    };
  }

  removePreKey(keyId: number): void {
    this.rows.remove(PRE_KEY + keyId);
  }

  loadPeer(userId: string, deviceId: number): Peer | undefined {
    const address = addressOf(userId, deviceId);
    const identityKey = this.rows.get<Peer['identityKey']>(IDENTITY + address);
    const sessions = this.rows.get<Peer['sessions']>(SESSION + address);
    return identityKey && sessions ? { identityKey, sessions } : undefined;
  }

  storePeer(userId: string, deviceId: number, { identityKey, sessions }: Peer): void {
    const address = addressOf(userId, deviceId);
    this.rows.put(IDENTITY + address, identityKey);
    this.rows.put(SESSION + address, sessions);
  }

  /**
   * Frees the address of its sessions and identity. The last ones removed of each user are kept aside, for reading only: the
   * directory often learns of a new registration while messages of the old one still wait at the relay.
   */
  removeSessionFromUser(userId: string, deviceId: number, { linkId, identity_public_key }: FormerHolder = {}): void {
    // One who has not written yet may have done so just before the end.
    const peer = this.loadPeer(userId, deviceId) ?? (identity_public_key && { identityKey: identity_public_key, sessions: [] });
    if (!peer) return;
    const address = addressOf(userId, deviceId);
    this.rows.put(RETIRED + userId, { deviceId, peer, linkId } satisfies RetiredPeer);
    this.rows.remove(SESSION + address);
    this.rows.remove(IDENTITY + address);
  }

  loadRetiredPeer(userId: string, deviceId: number): Peer | undefined {
    const retired = this.rows.get<RetiredPeer>(RETIRED + userId);
    return retired?.deviceId === deviceId ? retired.peer : undefined;
  }

  removeRetiredPeer(userId: string): void {
    if (this.rows.get(RETIRED + userId)) this.rows.remove(RETIRED + userId);
  }

  storeRetiredPeer(userId: string, deviceId: number, peer: Peer): void {
    this.rows.put(RETIRED + userId, { deviceId, peer, linkId: this.retiredLinkIdOf(userId) } satisfies RetiredPeer);
  }

  /** Whose device it was that a user id stood for, if this is known. */
  retiredLinkIdOf(userId: string): string | undefined {
    return this.rows.get<RetiredPeer>(RETIRED + userId)?.linkId;
  }

  /** The directory has news of the device that nobody has looked up. A later mark is another one. */
  outdatedMarkOf(userId: string): object | undefined {
    return this.rows.get(OUTDATED + userId);
  }

  markOutdated(userId: string): void {
    this.rows.put(OUTDATED + userId, {});
  }

  removeOutdatedMark(userId: string): void {
    this.rows.remove(OUTDATED + userId);
  }

  /** Empties the memory for the rest of the page's life; the table is not touched. */
  removeAllSessions(): void {
    this.rows.close();
  }
}
