import { randomInt } from 'node:crypto';
import {
  addSession,
  type CipherMessage,
  createRegistration,
  decrypt,
  encrypt,
  initiateSession,
  type Peer,
  type PreKeyBundle,
  type Registration,
  toBundleUpload,
} from '@relay/signal';
import type { Store, Table } from '../store';

/** Far fewer than a real device draws, so that the back end starts fast. Sessions can also be built without one. */
const PRE_KEY_COUNT = 40;

/** A scripted device's own keys and its sessions, by address. Each step is stored before its result is handed out. */
export class Keyring {
  private readonly own: Table<Registration & { deviceId: number }>;
  private readonly peers: Table<Peer>;

  constructor(store: Store, userId: string) {
    this.own = store.table(`keys/${userId}`);
    this.peers = store.table(`sessions/${userId}`);
  }

  get deviceId(): number {
    return this.keys.deviceId;
  }

  /** Draws a new identity, forgets all sessions, and gives what is to be registered. */
  async renew(): Promise<object> {
    const registration = await createRegistration(PRE_KEY_COUNT);
    const { deviceId } = this.own.set('keys', { ...registration, deviceId: randomInt(1, 2 ** 31) });
    this.peers.deleteWhere(() => true);
    return { ...toBundleUpload(registration), device_id: deviceId };
  }

  hasSession(address: string): boolean {
    return !!this.peers.get(address);
  }

  async startSession(address: string, bundle: PreKeyBundle): Promise<void> {
    const session = await initiateSession(this.keys, bundle);
    this.peers.set(address, addSession(this.peers.get(address), session));
  }

  encrypt(address: string, text: string): CipherMessage {
    const { peer, message } = encrypt(this.peers.get(address), text);
    this.peers.set(address, peer);
    return message;
  }

  async decrypt(address: string, message: CipherMessage): Promise<string> {
    const { keys } = this;
    const ownKeys = { ...keys, signedPreKeys: { [keys.signedPreKey.keyId]: keys.signedPreKey.keyPair } };
    const former = this.peers.get(address);
    const { peer, plaintext, usedPreKeyId } = await decrypt(ownKeys, former, message);
    // Something was written to them meanwhile.
    if (this.peers.get(address) !== former) return this.decrypt(address, message);
    this.peers.set(address, peer);
    if (usedPreKeyId !== undefined) {
      const preKeys = Object.fromEntries(Object.entries(this.keys.preKeys).filter(([id]) => Number(id) !== usedPreKeyId));
      this.own.set('keys', { ...this.keys, preKeys });
    }
    return plaintext;
  }

  private get keys() {
    return this.own.get('keys')!;
  }
}
