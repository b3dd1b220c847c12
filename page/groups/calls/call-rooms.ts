/** The rules by which the page keeps, shows and orders running calls. */
import { environment } from '@core/environment';
import type { CallParticipant, CallRoomPayload, User } from '@core/records';

/** The last known state of every room, by its lasting id. An ended one stays, so that a late event cannot revive it. */
export type StoredRooms = ReadonlyMap<string, CallRoomPayload>;

/** A call that somebody is in. */
export interface CallRoom extends CallRoomPayload {
  /** "web" while this desktop takes part. */
  meetingType: 'web' | 'ongoing';
  /** Those with a picture first. */
  connected: ConnectedParticipant[];
}

export interface ConnectedParticipant extends CallParticipant {
  fullName: string;
}

export interface People {
  getCurrentUserId(): string;
  getUserFromState(id: string): Pick<User, 'fullName'> | undefined;
}

/** Any event may follow a room of the back end's list, whatever number the list gave it. */
export function roomsOfSnapshot(rooms: readonly CallRoomPayload[]): StoredRooms {
  return new Map(rooms.map((room) => [room.initial_room_id, { ...room, sequence: 0 }]));
}

/** Takes an event that is newer than what is stored. A call grows from a meeting to two people to a group, never back. */
export function withCallEvent(rooms: StoredRooms, event: CallRoomPayload): StoredRooms {
  const stored = rooms.get(event.initial_room_id);
  const isAccepted = !stored || (event.sequence > stored.sequence && rankOf(event) >= rankOf(stored));
  return isAccepted ? new Map(rooms).set(event.initial_room_id, event) : rooms;
}

/** The rooms in which somebody is connected; those that this desktop takes part in come first. */
export function runningCalls(rooms: StoredRooms, people: People): CallRoom[] {
  const calls = [...rooms.values()].map((room) => describe(room, people)).filter(({ connected }) => connected.length > 0);
  return calls.sort((a, b) => Number(b.meetingType === 'web') - Number(a.meetingType === 'web'));
}

/** The calls of each group, oldest first; the group with the latest call leads. */
export function sortByGroupName(calls: readonly CallRoom[]): CallRoom[][] {
  const groups = new Map<string | undefined, CallRoom[]>();
  for (const call of calls.toSorted((a, b) => a.timestamp - b.timestamp)) {
    groups.set(call.group_id, [...(groups.get(call.group_id) ?? []), call]);
  }
  const latest = (group: CallRoom[]) => group[group.length - 1].timestamp;
  const name = ([first]: CallRoom[]) => first.group_name ?? '';
  return [...groups.values()].sort((a, b) => latest(b) - latest(a) || name(a).localeCompare(name(b)));
}

/** As many as there are places; when they are more, the last place goes to the number of the rest. */
export function fitInto<Entry>(places: number, entries: readonly Entry[]): { shown: Entry[]; others: number } {
  const shown = entries.slice(0, entries.length > places ? places - 1 : places);
  return { shown, others: entries.length - shown.length };
}

export function generateVelmoraMeetingUrl({ initial_room_id, web_password }: CallRoomPayload): string {
  const code = web_password ? `?code=${encodeURIComponent(web_password)}` : '';
  return `${environment.videoAppBaseUrl}/room/${encodeURIComponent(initial_room_id)}${code}`;
}

function rankOf({ room_type }: CallRoomPayload): number {
  if (room_type === 'go') return 0;
  return room_type === 'peer-to-peer' ? 1 : 2;
}

function describe(room: CallRoomPayload, people: People): CallRoom {
  const connected = (room.participants ?? [])
    .filter(({ status }) => status === 'CONNECTED')
    .map((participant) => ({ ...participant, fullName: nameOf(participant, people) }))
    .sort((a, b) => Number(!a.avatar) - Number(!b.avatar));
  const isTakingPart = connected.some(({ user_id }) => user_id === people.getCurrentUserId());
  return { ...room, connected, meetingType: isTakingPart ? 'web' : 'ongoing' };
}

/** Other users go by the name that they have here, guests by the one that they gave. */
function nameOf({ user_id, user_role, user_name }: CallParticipant, people: People): string {
  const isOtherUser = user_role === 'VELM_USER' && user_id !== people.getCurrentUserId();
  const known = isOtherUser ? people.getUserFromState(user_id) : undefined;
  return (known?.fullName ?? user_name ?? '').trim();
}
