import { type Provider, type ProviderToken } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { getUserInformationFromUserObject, NO_SIGNAL_BUNDLE, type User } from '@core/records';
import { UserState } from '@core/state/user-state';
import { provideTestDatabase } from '@db/testing/test-database';
import { IDBFactory } from 'fake-indexeddb';
import { Directory } from '../directory';
import { SignalProtocolStore } from '../encryption/signal-protocol-store';
import { addressOf, type CipherMessage, createRegistration, readBundle, type Registration, toBundleUpload } from '../signal';
import { SignalDevice } from '../signal/testing/signal-device';

export const OWN = { userId: 'my-desk', linkId: 'me', deviceId: 7 };

const OWN_ADDRESS = addressOf(OWN.userId, OWN.deviceId);

/** The program under test, over a database that outlives its runs. One of them runs at a time. */
export class TestDevice {
  /** What the back end answers to a look-up. */
  readonly directory = new Map<string, User>();
  isDirectoryDown = false;
  /** A look-up takes until then. */
  answered = Promise.resolve();

  /** Resolves when the next look-up has found the directory down. */
  readonly failed = () => new Promise<void>((resolve) => (this.onFailure = resolve));

  private onFailure: () => void = () => undefined;
  private readonly indexedDB = new IDBFactory();
  private readonly usersInMemory = new Map<string, User>();
  private preKeysHandedOut = 0;

  private constructor(
    private readonly registration: Registration,
    private readonly providers: Provider[],
  ) {}

  static async registered(providers: Provider[] = [], registration?: Registration): Promise<TestDevice> {
    const device = new TestDevice(registration ?? (await createRegistration(4)), providers);
    device.restart();
    const store = device.get(SignalProtocolStore);
    await store.open();
    store.storeRegistration(device.registration);
    await store.flush();
    return device;
  }

  /** Ends the run at once, whatever is being written, and begins the next. */
  restart(): void {
    TestBed.resetTestingModule();
    const directory = { fetchUser: (id: string) => this.fetchUser(id) };
    TestBed.configureTestingModule({
      providers: [provideTestDatabase(this.indexedDB), { provide: Directory, useValue: directory }, ...this.providers],
    });
    const users = this.get(UserState);
    users.setCurrentUserId(OWN.userId);
    users.setCurrentUserLinkId(OWN.linkId);
    for (const user of this.usersInMemory.values()) this.learn(user);
  }

  get<Service>(token: ProviderToken<Service>): Service {
    return TestBed.inject(token);
  }

  /** The user is in memory and in the directory from now on. */
  learn(user: User): void {
    this.directory.set(user.id, user);
    this.usersInMemory.set(user.id, user);
    this.get(UserState).setOrUpdateUserInState(user.id, user, false);
  }

  /** The user's registration has ended. */
  forget(user: User): void {
    this.directory.delete(user.id);
    this.usersInMemory.delete(user.id);
    this.get(UserState).removeUserFromState(user.id);
  }

  bundle() {
    const upload = toBundleUpload(this.registration);
    return readBundle({ ...upload, pre_key: upload.pre_keys[this.preKeysHandedOut++] })!;
  }

  private async fetchUser(id: string): Promise<User | null> {
    await this.answered;
    if (this.isDirectoryDown) {
      this.onFailure();
      throw new Error('No answer');
    }
    const user = this.directory.get(id);
    if (user) this.learn(user);
    return user ?? null;
  }
}

/** Another device, which speaks with the program under test. */
export class TestPeer {
  readonly user: User;

  private constructor(
    private readonly signal: SignalDevice,
    readonly id: string,
    readonly deviceId: number,
    linkId: string,
  ) {
    const upload = signal.bundleUpload();
    this.user = getUserInformationFromUserObject({ ...upload, id, linkId, device_id: deviceId, pre_key: upload.pre_keys[0] });
  }

  static async register(id: string, deviceId = 1, linkId = id): Promise<TestPeer> {
    return new TestPeer(await SignalDevice.register(1), id, deviceId, linkId);
  }

  /** The record as a look-up without keys leaves it. */
  get userWithoutKeys(): User {
    return { ...this.user, ...NO_SIGNAL_BUNDLE };
  }

  async encrypt(device: TestDevice, text: string): Promise<CipherMessage> {
    if (!this.signal.hasSession(OWN_ADDRESS)) await this.signal.startSession(OWN_ADDRESS, device.bundle());
    return this.signal.encrypt(OWN_ADDRESS, text);
  }

  decrypt(message: CipherMessage): Promise<string> {
    return this.signal.decrypt(OWN_ADDRESS, message);
  }
}
