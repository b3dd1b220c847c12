import { inject, Injectable, InjectionToken, Injector } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import { type PreKeyBundleUpload, SignalErrorStatus, type User } from '@core/records';
import { UserState } from '@core/state/user-state';
import { Directory } from '../directory';
import { KeyedQueue } from '../keyed-queue';
import { retry } from '../retry';
import * as protocol from '../signal';
import { type Asker, LookUps } from './look-ups';
import { type FormerHolder, SignalProtocolStore } from './signal-protocol-store';
import { TimeSlices } from './time-slices';

export const KEY_PAIR_SOURCE = new InjectionToken<protocol.KeyPairSource>('KEY_PAIR_SOURCE', {
  factory: () => protocol.generateKeyPair,
});

/** Why a text could not be encrypted for a device. */
export class SignalError extends Error {
  override readonly name = 'SignalError';

  constructor(
    readonly status: SignalErrorStatus,
    userId: string,
    cause?: unknown,
  ) {
    const reasons = {
      [SignalErrorStatus.userNotFound]: 'User not found with userId',
      [SignalErrorStatus.preKeyNotFound]: 'User prekey bundle is not available for userId',
      [SignalErrorStatus.encryptionFailed]: 'Message encryption failed for userId',
    };
    super(`${reasons[status]} ${userId}`, { cause });
  }
}

/** The sessions under one address: those of its holder, and those of the one before. */
interface Sessions {
  readonly live?: protocol.Peer;
  readonly retired?: protocol.Peer;
}

/** A message that was read without a trace: until `keep` is called, it can be read again. */
export interface Reading {
  readonly plaintext: string;
  /** Where the sessions stand once it is kept. */
  readonly after: Sessions;
  /** Moves the session on, in memory: at once, unless something else has moved it meanwhile. */
  keep(): Promise<void>;
}

/** Gives the device its keys, starts sessions from the directory's bundles, and encrypts and decrypts single messages. */
@Injectable({ providedIn: 'root' })
export class SignalManagerService {
  private readonly store = inject(SignalProtocolStore);
  private readonly users = inject(UserState);
  private readonly slices = inject(TimeSlices);
  private readonly drawKeyPair = inject(KEY_PAIR_SOURCE);
  private readonly logger = inject(LoggerService);
  private readonly injector = inject(Injector);
  private readonly lookUps = inject(LookUps);

  /** Both by user id. */
  private readonly renewals = new KeyedQueue();
  private readonly encryptions = new KeyedQueue();

  /** Draws a new identity and its pre-keys, stores them, and gives their public half. Undefined when that fails. */
  async initialize(): Promise<PreKeyBundleUpload | undefined> {
    this.logger.info('SignalManagerService:: Start initializing signal data.');
    try {
      const registration = await protocol.createRegistration();
      await this.store.open();
      this.store.storeRegistration(registration);
      await this.store.flush();
      return protocol.toBundleUpload(registration);
    } catch (error) {
      this.logger.error('SignalManagerService:: Error during generate preKey bundle', error);
      return undefined;
    }
  }

  /** Without its keys the device can neither read nor write, and must register anew. Rejects when the store cannot be read. */
  async hasIdentity(): Promise<boolean> {
    await this.store.open();
    return this.store.hasIdentity();
  }

  /**
   * In the order of the calls for each device. Resolves once the session's new state is durable, so that the message may leave;
   * those that follow are encrypted meanwhile, and written together. Rejects with a `SignalError`.
   */
  async encryptMsg(userId: string, text: string): Promise<protocol.CipherMessage> {
    try {
      const message = await this.encryptions.run(userId, async () => {
        await this.store.open();
        const held = this.users.getUserFromState(userId);
        const recipient = held && this.canEncryptFor(held) ? held : await this.directory.fetchUser(userId, true);
        if (!recipient) throw new SignalError(SignalErrorStatus.userNotFound, userId);
        return this.slices.run(() => this.encryptFor(recipient, text));
      });
      await this.store.flush();
      return message;
    } catch (error) {
      throw error instanceof SignalError ? error : new SignalError(SignalErrorStatus.encryptionFailed, userId, error);
    }
  }

  /** Starts the session to send in. The store must be open; a bundle that cannot be used rejects with a `ProtocolError`. */
  async processBundle(userId: string, deviceId: number, bundle: protocol.PreKeyBundle): Promise<void> {
    const session = await protocol.initiateSession(this.store.loadOwnKeys(), bundle, this.drawKeyPair);
    this.store.storePeer(userId, deviceId, protocol.addSession(this.store.loadPeer(userId, deviceId), session));
  }

  /**
   * Several messages of one device are read one upon the `previous`, whether or not that one is kept in the end. Rejects with a
   * `ProtocolError`.
   */
  async read(
    userId: string,
    deviceId: number,
    message: protocol.CipherMessage,
    previous?: Reading,
    asker = this.lookUps.asker(),
  ): Promise<Reading> {
    await this.store.open();
    if (this.renewals.isBusy(userId)) await Promise.all([this.renewals.idle(userId), asker.waits()]);
    if (this.store.outdatedMarkOf(userId)) await this.renewKeys(userId, () => this.lookUps.freshUser(userId, asker));
    const opening = protocol.openingOf(message);
    if (opening) await this.checkIdentity(userId, deviceId, opening.identityKey, asker);
    const first = await this.slices.run(() => {
      // Not before now: a message of the former holder, read meanwhile, would have brought his session back.
      if (opening && !this.isKnownIdentity(userId, deviceId, opening.identityKey))
        this.store.removeSessionFromUser(userId, deviceId);
      return this.decrypt(userId, deviceId, message, previous?.after);
    });
    return {
      ...first,
      keep: async () => {
        let reading = first;
        try {
          // Whatever was encrypted or read meanwhile has moved the session, and must not be undone.
          while (!reading.isCurrent()) reading = await this.decrypt(userId, deviceId, message);
          reading.keep();
        } catch (error) {
          this.logger.warn(`SignalManagerService:: the session with ${userId} was replaced while a message was read`, error);
        }
      },
    };
  }

  /** Reads the message and keeps the session's new state. The empty text when it cannot be decrypted. */
  async decryptMessageAsync(
    userId: string,
    message: protocol.CipherMessage,
    deviceId: number,
    messageId: string,
    asker?: Asker,
  ): Promise<string> {
    try {
      const reading = await this.read(userId, deviceId, message, undefined, asker);
      await reading.keep();
      void this.store.flush();
      return reading.plaintext;
    } catch (error) {
      if (!(error instanceof protocol.ProtocolError)) throw error;
      this.logger.warn(`SignalManagerService:: message ${messageId} of ${userId} cannot be decrypted: ${error.reason}`);
      return '';
    }
  }

  /** Ends the sessions with a device that has signed out or registered anew; what it wrote before can still be read. Never rejects. */
  async removeSessionFromUser(userId: string, deviceId: number, holder?: FormerHolder): Promise<void> {
    try {
      await this.store.open();
      this.store.removeSessionFromUser(userId, deviceId, holder);
      await this.store.flush();
    } catch (error) {
      this.logger.error(`SignalManagerService:: the session with ${userId} could not be removed`, error);
    }
  }

  /**
   * For the event that a registration has changed or ended. What it wrote under its former keys came before the event, so from
   * now on none of its keys counts until a look-up has told those in use, however often that fails.
   */
  async markOutdated(userId: string): Promise<void> {
    await this.store.open();
    this.store.markOutdated(userId);
  }

  /** What the device writes meanwhile is read afterwards. The look-up is repeated until it succeeds. */
  renewKeys(userId: string, lookUp: () => Promise<unknown>): Promise<void> {
    return this.renewals.refresh(userId, async () => {
      const mark = this.store.outdatedMarkOf(userId);
      await retry(lookUp, (error) => this.logger.warn(`SignalManagerService:: the keys of ${userId} cannot be checked`, error));
      this.store.removeRetiredPeer(userId);
      if (this.store.outdatedMarkOf(userId) === mark) this.store.removeOutdatedMark(userId);
      void this.store.flush();
    });
  }

  /** The person behind a registration that has ended, once a message of it has been read. */
  formerLinkIdOf(userId: string): string | undefined {
    return this.store.retiredLinkIdOf(userId);
  }

  /** At logout, before the database is cleared: empties the memory, so that nothing more is written. */
  removeAllSingalSession(): void {
    this.store.removeAllSessions();
  }

  /** Taken at the moment of use, since the directory needs this service. */
  private get directory(): Directory {
    return this.injector.get(Directory);
  }

  private canEncryptFor(user: User): boolean {
    return !!user.device_id && !!(this.sessionsWith(user, user.device_id) ?? protocol.readBundle(user));
  }

  /** Sessions under another identity than the directory's are of a former registration: nothing is sent in them. */
  private sessionsWith({ id, identity_public_key }: User, deviceId: number): protocol.Peer | undefined {
    const peer = this.store.loadPeer(id, deviceId);
    return !identity_public_key || peer?.identityKey === identity_public_key ? peer : undefined;
  }

  private async encryptFor(user: User, text: string): Promise<protocol.CipherMessage> {
    const { id, device_id: deviceId } = user;
    if (!deviceId) throw new SignalError(SignalErrorStatus.preKeyNotFound, id);
    if (!this.sessionsWith(user, deviceId)) {
      const bundle = protocol.readBundle(user);
      if (!bundle) throw new SignalError(SignalErrorStatus.preKeyNotFound, id);
      this.store.removeSessionFromUser(id, deviceId);
      await this.processBundle(id, deviceId, bundle);
    }
    const { peer, message } = protocol.encrypt(this.sessionsWith(user, deviceId), text);
    this.store.storePeer(id, deviceId, peer);
    return message;
  }

  private isKnownIdentity(userId: string, deviceId: number, identityKey: string): boolean {
    if (this.store.loadRetiredPeer(userId, deviceId)?.identityKey === identityKey) return true;
    const liveKey = this.store.loadPeer(userId, deviceId)?.identityKey;
    return (liveKey ?? keyOf(this.users.getUserFromState(userId), deviceId)) === identityKey;
  }

  /** A key that is new for the address counts only when the sender's fresh record holds it too. */
  private async checkIdentity(userId: string, deviceId: number, identityKey: string, asker: Asker): Promise<void> {
    const isKnown = () => this.isKnownIdentity(userId, deviceId, identityKey);
    // Without asking for a pre-key, which would put any stranger on the contact list.
    const fresh = await this.lookUps.freshUser(userId, asker, isKnown);
    if (fresh !== undefined && keyOf(fresh, deviceId) !== identityKey) throw new protocol.ProtocolError('identity-changed');
  }

  private async decrypt(userId: string, deviceId: number, message: protocol.CipherMessage, before?: Sessions) {
    const opening = protocol.openingOf(message);
    const stored = () => ({
      live: this.store.loadPeer(userId, deviceId),
      retired: this.store.loadRetiredPeer(userId, deviceId),
    });
    const { live, retired } = before ?? stored();
    const ownKeys = this.store.loadOwnKeys(opening);
    const decryptIn = (peer: protocol.Peer | undefined) => protocol.decrypt(ownKeys, peer, message, this.drawKeyPair);

    let isForRetired = opening
      ? opening.identityKey === retired?.identityKey && opening.identityKey !== live?.identityKey
      : !live;
    let decryption: protocol.Decryption;
    try {
      decryption = await decryptIn(isForRetired ? retired : live);
    } catch (error) {
      // An ordinary message names no identity, so only its MAC tells whether the address's former holder wrote it.
      if (opening || isForRetired || !retired || !protocol.isRefusal(error, 'bad-mac')) throw error;
      isForRetired = true;
      decryption = await decryptIn(retired);
    }
    const { peer, plaintext, usedPreKeyId } = decryption;
    return {
      plaintext,
      after: isForRetired ? { live, retired: peer } : { live: peer, retired },
      isCurrent: () => {
        const now = stored();
        return now.live?.sessions === live?.sessions && now.retired === retired;
      },
      keep: () => {
        if (isForRetired) this.store.storeRetiredPeer(userId, deviceId, peer);
        else this.store.storePeer(userId, deviceId, peer);
        if (usedPreKeyId !== undefined) this.store.removePreKey(usedPreKeyId);
      },
    };
  }
}

function keyOf(user: User | null | undefined, deviceId: number): string | undefined {
  return (user?.device_id === deviceId && user.identity_public_key) || undefined;
}
