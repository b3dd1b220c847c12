import { randomUUID } from 'node:crypto';
import { type CallParticipant, type CallRoomPayload, parseMqttTopic } from '@core/records';
import type { Accounts, Device } from '../directory/accounts';
import type { Groups } from '../directory/groups';
import { refuse } from '../http/exchange';
import type { Relay } from '../relay/relay';
import { isSameSecret, randomSecret } from '../secrets';

export type CallRoom = Required<CallRoomPayload>;

/** The calls in progress. Each change goes to every device of the people called; a room ends with its last participant. */
export class CallRooms {
  private readonly rooms = new Map<string, CallRoom>();
  /** The link ids of the people of each room that belongs to no group. */
  private readonly called = new Map<string, string[]>();

  constructor(
    private readonly accounts: Accounts,
    private readonly groups: Groups,
    private readonly relay: Relay,
  ) {}

  of(linkId: string): CallRoom[] {
    return [...this.rooms.values()].filter((room) => room.sequence > 0 && this.audienceOf(room).includes(linkId));
  }

  /** For whoever knows the room's code. */
  withCode(id: string, code: string): CallRoom {
    const room = this.get(id);
    return isSameSecret(code, room.web_password) ? room : refuse(403, 'wrong code');
  }

  /** An empty room for a group, for a person, or without a conversation for whoever is given its code. */
  create(caller: string, conversationId: string | undefined, callType: string, id: string = randomUUID()): CallRoom {
    const group = this.groups.find(conversationId ?? '');
    if (group && !group.members.includes(caller)) refuse(403, 'not a member');
    if (this.rooms.has(id)) refuse(409, 'the id is taken');
    if (!group) this.called.set(id, conversationId ? [caller, this.accounts.get(conversationId).linkId] : [caller]);
    this.rooms.set(id, {
      initial_room_id: id,
      room_id: id,
      call_type: callType,
      room_type: group ? 'group' : conversationId ? 'peer-to-peer' : 'go',
      group_id: group?.id ?? '',
      group_name: group?.name ?? '',
      team_id: group?.teamId ?? '',
      team_name: '',
      sequence: 0,
      is_sharable: true,
      previous_rooms: [],
      status: '',
      timestamp: Date.now(),
      web_password: randomSecret(6),
      participants: [],
    });
    return this.get(id);
  }

  join(id: string, { userId, linkId }: Device, code = ''): CallRoom {
    if (!this.audienceOf(this.get(id)).includes(linkId)) this.withCode(id, code);
    return this.connect(id, this.accounts.nameOf(linkId), { user_id: userId, link_id: linkId, user_role: 'VELM_USER' });
  }

  /** Gives the guest's id. */
  joinAsGuest(id: string, name: string): string {
    const guestId = randomUUID();
    this.connect(id, name, { user_id: guestId, link_id: '', user_role: 'WEB_USER', web_user_id: guestId, web_user_name: name });
    return guestId;
  }

  leave(id: string, userId: string): void {
    this.disconnect(this.get(id), (participant) => participant.user_id === userId);
  }

  end(id: string, linkId: string): void {
    const room = this.get(id);
    if (!this.audienceOf(room).includes(linkId)) refuse(403, 'not in this call');
    this.disconnect(room, () => true);
  }

  private get(id: string): CallRoom {
    return this.rooms.get(id) ?? refuse(404, 'no such call');
  }

  private connect(
    id: string,
    name: string,
    who: Pick<CallParticipant, 'user_id' | 'link_id' | 'user_role'> & Partial<CallParticipant>,
  ) {
    const room = this.get(id);
    const others = room.participants.filter((participant) => participant.user_id !== who.user_id);
    return this.announce(room, [...others, { user_name: name, serverName: name, avatar: '', status: 'CONNECTED', ...who }]);
  }

  private disconnect(before: CallRoom, isLeaving: (participant: CallParticipant) => boolean): void {
    const after = before.participants.map((one): CallParticipant => (isLeaving(one) ? { ...one, status: 'DISCONNECTED' } : one));
    this.announce(before, after);
    if (after.some(({ status }) => status === 'CONNECTED')) return;
    this.rooms.delete(before.room_id);
    this.called.delete(before.room_id);
  }

  private announce(before: CallRoom, participants: CallParticipant[]): CallRoom {
    const room = { ...before, participants, sequence: before.sequence + 1, timestamp: Date.now() };
    this.rooms.set(room.room_id, room);
    for (const { userId, registration } of this.audienceOf(room).flatMap((linkId) => this.accounts.devicesOf(linkId))) {
      if (registration) this.relay.publish(parseMqttTopic('call_events', userId), room);
    }
    return room;
  }

  private audienceOf(room: CallRoom): string[] {
    const invited = this.groups.find(room.group_id)?.members ?? this.called.get(room.room_id) ?? [];
    return [...new Set([...invited, ...room.participants.map((participant) => participant.link_id)])];
  }
}
