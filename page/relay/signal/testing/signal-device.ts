import { type BundleUpload, createRegistration, type PreKeyBundle, type Registration, toBundleUpload } from '../bundle';
import { generateKeyPair, type KeyPairSource } from '../curve';
import { addSession, decrypt, encrypt, type Peer } from '../peer';
import { initiateSession } from '../session';
import type { CipherMessage } from '../wire';

export interface SignalDeviceState {
  readonly registration: Registration;
  /** By address. */
  readonly peers: Readonly<Record<string, Peer>>;
}

/** A device that holds its keys and sessions in memory. Save `toJSON()` after a change, and construct it from that again. */
export class SignalDevice {
  private registration: Registration;
  private readonly peers: Map<string, Peer>;

  constructor(
    state: SignalDeviceState,
    private readonly drawKeyPair: KeyPairSource = generateKeyPair,
  ) {
    this.registration = state.registration;
    this.peers = new Map(Object.entries(state.peers));
  }

  static async register(preKeyCount?: number): Promise<SignalDevice> {
    return new SignalDevice({ registration: await createRegistration(preKeyCount), peers: {} });
  }

  /** With the one-time pre-keys that are still unused. */
  bundleUpload(): BundleUpload {
    return toBundleUpload(this.registration);
  }

  hasSession(address: string): boolean {
    return this.peers.has(address);
  }

  async startSession(address: string, bundle: PreKeyBundle): Promise<void> {
    const session = await initiateSession(this.registration, bundle, this.drawKeyPair);
    this.peers.set(address, addSession(this.peers.get(address), session));
  }

  encrypt(address: string, plaintext: string): CipherMessage {
    const { peer, message } = encrypt(this.peers.get(address), plaintext);
    this.peers.set(address, peer);
    return message;
  }

  async decrypt(address: string, message: CipherMessage): Promise<string> {
    const { keyId, keyPair } = this.registration.signedPreKey;
    const ownKeys = { ...this.registration, signedPreKeys: { [keyId]: keyPair } };
    const former = this.peers.get(address);
    const { peer, plaintext, usedPreKeyId } = await decrypt(ownKeys, former, message, this.drawKeyPair);
    // Something was written to them meanwhile.
    if (this.peers.get(address) !== former) return this.decrypt(address, message);
    this.peers.set(address, peer);
    if (usedPreKeyId !== undefined) this.removePreKey(usedPreKeyId);
    return plaintext;
  }

  /** Drops the sessions with that address and its remembered identity. */
  forget(address: string): void {
    this.peers.delete(address);
  }

  toJSON(): SignalDeviceState {
    return { registration: this.registration, peers: Object.fromEntries(this.peers) };
  }

  private removePreKey(keyId: number): void {
    const preKeys = { ...this.registration.preKeys };
    delete preKeys[keyId];
    this.registration = { ...this.registration, preKeys };
  }
}
