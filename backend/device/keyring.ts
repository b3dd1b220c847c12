import { generateKeyPairSync, randomInt } from 'node:crypto';
import {
  type CipherMessage,
  createRegistration,
  decrypt,
  encrypt,
  type KeyPair,
  type Peer,
  type PreKeyBundle,
  type Registration,
  startSession,
  toBundleUpload,
} from '@relay/signal';
import type { Store, Table } from '../store';

/** Far fewer than a real device draws, so that the back end starts fast. Sessions can also be built without one. */
const PRE_KEY_COUNT = 40;
const KEY_TYPE = Buffer.from([5]);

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
  renew(): object {
    const registration = createRegistration(Array.from({ length: PRE_KEY_COUNT }, drawKeyPair));
    const { deviceId } = this.own.set('keys', { ...registration, deviceId: randomInt(1, 2 ** 31) });
    this.peers.deleteWhere(() => true);
    return { ...toBundleUpload(registration), device_id: deviceId };
  }

  hasSession(address: string): boolean {
    return !!this.peers.get(address);
  }

  startSession(address: string, bundle: PreKeyBundle): void {
    this.peers.set(address, startSession(this.keys, this.peers.get(address), bundle, drawKeyPair));
  }

  encrypt(address: string, text: string): CipherMessage {
    const { peer, message } = encrypt(this.peers.get(address), text);
    this.peers.set(address, peer);
    return message;
  }

  decrypt(address: string, message: CipherMessage): string {
    const { keys } = this;
    const ownKeys = { ...keys, signedPreKeys: { [keys.signedPreKey.keyId]: keys.signedPreKey.keyPair } };
    const { peer, plaintext, usedPreKeyId } = decrypt(ownKeys, this.peers.get(address), message, drawKeyPair);
    this.peers.set(address, peer);
    if (usedPreKeyId !== undefined) {
      const preKeys = Object.fromEntries(Object.entries(keys.preKeys).filter(([id]) => Number(id) !== usedPreKeyId));
      this.own.set('keys', { ...keys, preKeys });
    }
    return plaintext;
  }

  private get keys() {
    return this.own.get('keys')!;
  }
}

/** Node's own curve is many times faster than the portable one. A key is the last 32 bytes of its DER form. */
function drawKeyPair(): KeyPair {
  const { publicKey, privateKey } = generateKeyPairSync('x25519', {
    publicKeyEncoding: { type: 'spki', format: 'der' },
    privateKeyEncoding: { type: 'pkcs8', format: 'der' },
  });
  return {
    pubKey: Buffer.concat([KEY_TYPE, publicKey.subarray(-32)]).toString('base64'),
    privKey: privateKey.subarray(-32).toString('base64'),
  };
}
