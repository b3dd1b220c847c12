/** A call as the back end describes it, in its list of running calls and in every call event. */
export interface CallRoomPayload {
  /** Lasts as long as the call, while `room_id` may change. */
  initial_room_id: string;
  room_id: string;
  call_type: string;
  room_type: 'go' | 'peer-to-peer' | 'group';
  /** Empty or absent for a call outside a group. */
  group_id?: string;
  group_name?: string;
  team_id?: string;
  team_name?: string;
  /** Orders the events of one room. */
  sequence: number;
  is_sharable: boolean;
  previous_rooms: string[];
  status: string;
  timestamp: number;
  /** The code that lets in; missing for somebody who may not join. Never logged. */
  web_password?: string;
  participants?: CallParticipant[];
}

export interface CallParticipant {
  user_id: string;
  link_id: string;
  user_name: string | null;
  serverName: string;
  avatar: string;
  user_role: 'VELM_USER' | 'WEB_USER';
  status: CallParticipantStatus;
  web_user_id?: string;
  web_user_name?: string;
}

/** "REMOVED " is sent with its blank. */
export type CallParticipantStatus =
  'WAITING' | 'BUSY' | 'RINGING' | 'CONNECTING' | 'CONNECTED' | 'ACCEPTED' | 'DECLINED' | 'DISCONNECTED' | 'REMOVED ';
