/*
 * Builds the server's services around one store and hands each the others it needs. Construction
 * follows these dependencies, with one circle, between the topic rights and the teams, closed by a
 * function that is called later. Once built, the relay drives part of the work: its observers pass
 * publications on to the sequences and the counts, and make contacts of people who write to each
 * other directly.
 */
import { join } from 'node:path';
import type { Deployment } from '@core/records';
import { deploymentFor } from './addresses';
import { CallRooms } from './calls/call-rooms';
import { Switches } from './control/switches';
import { TrafficLog } from './control/traffic-log';
import { Counts } from './counts/counts';
import { CountsChannel } from './counts/counts-channel';
import { AccountActions } from './directory/account-actions';
import { Accounts } from './directory/accounts';
import { Events } from './directory/events';
import { GroupActions } from './directory/group-actions';
import { Groups } from './directory/groups';
import { PreferenceBook } from './directory/preferences';
import { Teams } from './directory/teams';
import { Relay } from './relay/relay';
import { Sequences } from './relay/sequences';
import { TopicRights } from './relay/topic-rights';
import { randomSecret } from './secrets';
import { MachineIds } from './sign-in/machine-ids';
import { Push } from './sign-in/push';
import { Tokens } from './sign-in/tokens';
import { ObjectStorage } from './storage/object-storage';
import type { Store } from './store';

export interface ServiceSettings {
  /** Where the state lies. Without it everything is in memory and ends with the back end. */
  folder?: string;
  /** Milliseconds between a change and its event; 300 unless given. */
  eventDelay?: number;
  /** Seconds for which the address of a stored file serves; a week unless given. */
  addressLife?: number;
  /** What its desktops offer; what a new installation does unless given. */
  featureFlags?: Deployment['featureFlags'];
}

/**
 * Taken from what the function returns, so a service added there is part of the type at once. For
 * this the function must go without a declared return type.
 */
export type Services = ReturnType<typeof createServices>;

/** The server's parts, joined. They know nothing of the scripted phones and people, which are clients like any other. */
export function createServices(store: Store, origin: string, storageOrigin: string, settings: ServiceSettings) {
  const { folder, eventDelay, addressLife, featureFlags } = settings;
  // 192 bytes make 256 characters; digits, "_" and "-" then become "x", which leaves letters only
  // and keeps the length.
  const callsKey = store.constant('calls-key', () => randomSecret(192).replace(/[^a-z]/gi, 'x'));
  // Tokens, relay, counts and storage share this one instance, which is also returned, so they all
  // see the same switches as the caller.
  const switches = new Switches();
  const log = new TrafficLog();
  const tokens = new Tokens(store, switches);
  const accounts = new Accounts(store);
  const groups = new Groups(store, accounts);
  // `teams` cannot exist yet: it needs the events, these need the relay, and the relay needs these
  // rights. The arrow function looks it up only when called, so nothing may ask for a team's
  // rights before `teams` is assigned below; that would throw.
  const rights: TopicRights = new TopicRights(accounts, groups, (teamId, linkId) => teams.hasMember(teamId, linkId));
  const relay = new Relay(store, accounts, rights, switches, log);
  const events = new Events(accounts, relay, eventDelay);
  const groupActions = new GroupActions(accounts, groups, events);
  const teams = new Teams(store, groups, groupActions, events);
  const sequences = new Sequences(store, accounts, groups);
  const countsChannel = new CountsChannel(tokens, groups);
  const counts = new Counts(store, countsChannel, switches);

  // The observers are added before the services are returned, so they are in place for whatever a
  // caller publishes.
  relay.observe((publication) => sequences.observe(publication));
  relay.observe((publication) => counts.observe(publication));
  relay.observe(({ sender, id, suffix, payload }) => {
    // Only a direct message to an inbox makes contacts; one with a group id does not.
    if (suffix !== 'inbox' || payload['groupId']) return;
    // The publication names a device, and the contact is its owner. The "!" relies on that device
    // being known; for an unknown one this line would throw.
    const { linkId } = accounts.device(id)!;
    // Both directions are entered, so the one who receives has the sender as a contact too.
    accounts.addContact(sender.linkId, linkId);
    accounts.addContact(linkId, sender.linkId);
  });

  // Without a folder the storage gets none either, as join would throw on undefined.
  // `featureFlags` stands after the spread and so replaces a value from deploymentFor, even when
  // it is undefined.
  return {
    origin,
    folder,
    switches,
    log,
    tokens,
    accounts,
    groups,
    groupActions,
    teams,
    relay,
    events,
    sequences,
    counts,
    countsChannel,
    deployment: { ...deploymentFor(origin, storageOrigin, callsKey), featureFlags },
    accountActions: new AccountActions(accounts, groups, groupActions, tokens, relay, events),
    preferences: new PreferenceBook(store, events),
    machineIds: new MachineIds(store),
    push: new Push(),
    calls: new CallRooms(accounts, groups, relay),
    storage: new ObjectStorage(
      store,
      { origin: storageOrigin, folder: folder && join(folder, 'files'), addressLife },
      switches,
      log,
    ),
  };
}
