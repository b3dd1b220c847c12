import { randomUUID } from 'node:crypto';
import { EventActionType, EventType } from '@core/records';
import type { Relay } from '../relay/relay';
import { randomSecret } from '../secrets';
import type { Tokens } from '../sign-in/tokens';
import { type Account, type Accounts, type Device, isPhone, type Registration } from './accounts';
import type { Events } from './events';
import type { GroupActions } from './group-actions';
import type { Groups } from './groups';

export type ProfileChanges = Partial<Pick<Account, 'fullName' | 'announcement' | 'photo'>>;

/** What happens to accounts and their devices, with everything that has to follow from it. */
export class AccountActions {
  constructor(
    private readonly accounts: Accounts,
    private readonly groups: Groups,
    private readonly groupActions: GroupActions,
    private readonly tokens: Tokens,
    private readonly relay: Relay,
    private readonly events: Events,
  ) {}

  /** The inbox is opened before anybody can learn of the device, so that no early message is lost. */
  register(
    before: Device,
    given: Pick<Registration, 'signalDeviceId' | 'bundle' | 'pushToken'>,
    preKeys: string[],
  ): Registration {
    const registration = {
      ...given,
      preKeysTaken: 0,
      persistentClient: randomUUID(),
      liveClient: randomUUID(),
      mqttPassword: randomSecret(),
    };
    if (before.registration) this.relay.endSession(before.registration);
    this.relay.openInbox(before.userId, registration);
    const device = this.accounts.setRegistration(before.userId, registration, preKeys);
    // A phone has been in everybody's lists since its account was made.
    if (isPhone(device) && !before.registration) return registration;
    this.groups.refreshRostersOf(device.linkId);
    this.announceDevice(device);
    return registration;
  }

  /** Puts another bundle, or none, in the place of the device's own, and takes its one-time pre-keys away. */
  replaceBundle({ userId, registration }: Device, bundle: Registration['bundle']): void {
    this.announceDevice(this.accounts.setRegistration(userId, registration && { ...registration, bundle }));
  }

  signOut(device: Device): void {
    const { userId, linkId, registration } = device;
    this.tokens.revokeAllOf(userId);
    if (!registration) return;
    this.accounts.setRegistration(userId, undefined);
    this.groups.refreshRostersOf(linkId);
    this.announceDevice(device);
    // Two steps later, so that an event which tells the device of it still gets through.
    this.events.later(() => this.events.later(() => this.relay.endSession(registration)));
  }

  signOutEverywhere(linkId: string): void {
    for (const device of this.accounts.devicesOf(linkId).filter(({ isScripted }) => !isScripted)) {
      this.announceExpiry(device);
      this.signOut(device);
    }
  }

  announceExpiry(device: Device): void {
    this.events.toDevices([device], EventType.sessionExpired, { device_id: device.machineId });
  }

  changeProfile(linkId: string, changes: ProfileChanges): void {
    const before = this.accounts.get(linkId);
    if (Object.entries(changes).every(([key, value]) => before[key as keyof ProfileChanges] === value)) return;
    this.accounts.update(linkId, changes);
    this.events.toPeople(this.acquaintancesOf(linkId), EventType.userUpdate, { user_id: linkId });
  }

  delete(linkId: string): void {
    const others = this.acquaintancesOf(linkId).filter((other) => other !== linkId);
    this.signOutEverywhere(linkId);
    for (const group of this.groups.of(linkId)) this.groupActions.withdraw(linkId, group);
    this.accounts.update(linkId, { isDeleted: true });
    this.events.toPeople(others, EventType.userUpdate, { action_type: EventActionType.userDelete, user_id: linkId });
  }

  private announceDevice({ userId, linkId }: Device): void {
    const others = this.events.registeredDevicesOf(this.acquaintancesOf(linkId)).filter((other) => other.userId !== userId);
    this.events.toDevices(others, EventType.userUpdate, { user_id: userId });
  }

  /** The person, and everybody who has them as a contact or shares a group with them. */
  private acquaintancesOf(linkId: string): string[] {
    const holders = this.accounts.all().filter((other) => this.accounts.hasContact(other.linkId, linkId));
    return [linkId, ...holders.map((other) => other.linkId), ...this.groups.of(linkId).flatMap((group) => group.members)];
  }
}
