import { type BundleUpload, createRegistration, type PreKeyBundle, type Registration, toBundleUpload } from '../bundle';
import { generateKeyPair, type KeyPairSource } from '../curve';
import { decrypt, encrypt, type Peer, startSession } from '../peer';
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
    state: SignalDeviceState = { registration: createRegistration(), peers: {} },
    private readonly drawKeyPair: KeyPairSource = generateKeyPair,
  ) {
    this.registration = state.registration;
    this.peers = new Map(Object.entries(state.peers));
  }

  /** With the one-time pre-keys that are still unused. */
  bundleUpload(): BundleUpload {
    return toBundleUpload(this.registration);
  }

  hasSession(address: string): boolean {
    return this.peers.has(address);
  }

  startSession(address: string, bundle: PreKeyBundle): void {
    this.peers.set(address, startSession(this.registration, this.peers.get(address), bundle, this.drawKeyPair));
  }

  encrypt(address: string, plaintext: string): CipherMessage {
    const { peer, message } = encrypt(this.peers.get(address), plaintext);
    this.peers.set(address, peer);
    return message;
  }

  decrypt(address: string, message: CipherMessage): string {
    const { keyId, keyPair } = this.registration.signedPreKey;
    const ownKeys = { ...this.registration, signedPreKeys: { [keyId]: keyPair } };
    const { peer, plaintext, usedPreKeyId } = decrypt(ownKeys, this.peers.get(address), message, this.drawKeyPair);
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
