import { randomUUID } from 'node:crypto';
import type { PreKeyBundleUpload } from '@core/records';
import { refuse } from '../http/exchange';
import type { Store, Table } from '../store';

export interface Account {
  linkId: string;
  fullName: string;
  /** Digits without "+". */
  phone: string;
  email: string;
  announcement: string;
  /** The id of a stored picture, or empty. */
  photo: string;
  version: number;
  isDeleted?: boolean;
}

/** A phone or a desktop. A desktop keeps its record, and so its user id, while it is signed out. */
export interface Device {
  userId: string;
  linkId: string;
  machineId: string;
  deviceType: string;
  /** Played by the back end's own process. */
  isScripted: boolean;
  registration?: Registration;
  version: number;
}

export interface Registration {
  signalDeviceId: number;
  bundle?: Omit<PreKeyBundleUpload, 'pre_keys'>;
  preKeysTaken: number;
  pushToken: string;
  persistentClient: string;
  liveClient: string;
  mqttPassword: string;
}

export type Profile = Pick<Account, 'linkId' | 'fullName' | 'phone'> & Partial<Account>;

export function isPhone(device: Device): boolean {
  return device.userId === device.linkId;
}

/** The client ids under which the device's calls program may connect to the relay. */
export function callsClientsOf({ liveClient }: Registration): string[] {
  return [`${liveClient}-calls`, `${liveClient}-call-events`];
}

/** People, their devices and who has whom as a contact. Every change takes the next value of one rising version. */
export class Accounts {
  private readonly accounts: Table<Account>;
  private readonly devices: Table<Device>;
  private readonly desktopIds: Table<string[]>;
  private readonly preKeys: Table<string[]>;
  private readonly clock: Table<number>;

  constructor(private readonly store: Store) {
    this.accounts = store.table('accounts');
    this.devices = store.table('devices');
    this.desktopIds = store.table('desktop-ids');
    this.preKeys = store.table('pre-keys');
    this.clock = store.table('clock');
  }

  /** A new person, with a phone that has not registered yet. */
  create(profile: Profile): Account {
    const { linkId } = profile;
    const version = this.nextVersion();
    this.devices.set(linkId, { userId: linkId, linkId, machineId: '', deviceType: 'android', isScripted: true, version });
    return this.accounts.set(linkId, { email: '', announcement: '', photo: '', ...profile, version });
  }

  update(linkId: string, changes: Partial<Account>): Account {
    return this.accounts.set(linkId, { ...this.get(linkId), ...changes, version: this.nextVersion() });
  }

  find(linkId: string): Account | undefined {
    const account = this.accounts.get(linkId);
    return account?.isDeleted ? undefined : account;
  }

  get(linkId: string): Account {
    return this.find(linkId) ?? refuse(400, 'no such person');
  }

  all(): Account[] {
    return this.accounts.values().filter((account) => !account.isDeleted);
  }

  nameOf(linkId: string): string {
    return this.accounts.get(linkId)?.fullName ?? '';
  }

  device(userId: string): Device | undefined {
    return this.devices.get(userId);
  }

  /** The phone and the registered desktops. */
  devicesOf(linkId: string): Device[] {
    return this.everDevicesOf(linkId).filter((device) => !this.isGone(device));
  }

  /** Signed out, or of an account that was deleted. */
  isGone(device: Device): boolean {
    return !this.find(device.linkId) || (!isPhone(device) && !device.registration);
  }

  /** The user ids of the gone devices among the person's own and those of the contacts. */
  goneDevicesKnownTo(linkId: string): string[] {
    const people = [
      linkId,
      ...this.contacts(linkId)
        .entries()
        .map(([contactId]) => contactId),
    ];
    const devices = people.flatMap((person) => this.everDevicesOf(person));
    return devices.filter((device) => device.version > 0 && this.isGone(device)).map(({ userId }) => userId);
  }

  /** The desktops on which somebody has signed in. */
  realDesktops(): Device[] {
    return this.devices.values().filter((device) => device.registration && !device.isScripted);
  }

  /** The person's desktop on that machine; a new one the first time. */
  desktopOn(linkId: string, machineId: string, deviceType: string, scriptedId?: string): Device {
    const ids = this.desktopIds.get(linkId) ?? [];
    const known = ids.map((id) => this.devices.get(id)!).find((device) => device.machineId === machineId);
    if (known) return known;
    const userId = scriptedId ?? randomUUID();
    this.desktopIds.set(linkId, [...ids, userId]);
    return this.devices.set(userId, { userId, linkId, machineId, deviceType, isScripted: !!scriptedId, version: 0 });
  }

  setRegistration(userId: string, registration: Registration | undefined, preKeys: string[] = []): Device {
    this.preKeys.set(userId, preKeys);
    return this.devices.set(userId, { ...this.devices.get(userId)!, registration, version: this.nextVersion() });
  }

  /** Each one-time pre-key is handed out once. */
  takePreKey(userId: string): string | undefined {
    const device = this.devices.get(userId);
    if (!device?.registration) return undefined;
    const { preKeysTaken } = device.registration;
    const preKey = this.preKeys.get(userId)?.[preKeysTaken];
    if (preKey) this.devices.set(userId, { ...device, registration: { ...device.registration, preKeysTaken: preKeysTaken + 1 } });
    return preKey;
  }

  addContact(linkId: string, contactId: string): void {
    if (linkId !== contactId && !this.hasContact(linkId, contactId)) this.contacts(linkId).set(contactId, this.nextVersion());
  }

  hasContact(linkId: string, contactId: string): boolean {
    return this.contacts(linkId).get(contactId) !== undefined;
  }

  /** The devices of the person's contacts and of the person, each with the version of its last change for this list. */
  contactDevicesOf(linkId: string): { device: Device; version: number }[] {
    return [[linkId, 0] as const, ...this.contacts(linkId).entries()].flatMap(([contactId, addedAt]) => {
      const since = Math.max(addedAt, this.accounts.get(contactId)?.version ?? 0);
      return this.devicesOf(contactId).map((device) => ({ device, version: Math.max(since, device.version) }));
    });
  }

  private everDevicesOf(linkId: string): Device[] {
    return [linkId, ...(this.desktopIds.get(linkId) ?? [])].flatMap((userId) => this.devices.get(userId) ?? []);
  }

  private contacts(linkId: string): Table<number> {
    return this.store.table(`contacts/${linkId}`);
  }

  private nextVersion(): number {
    return this.clock.set('version', (this.clock.get('version') ?? 0) + 1);
  }
}
