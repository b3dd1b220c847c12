/** The requests that the shell hands to the calls program and to the metaverse program. */
import { environment } from '@core/environment';

export interface CallLaunchParameters {
  /** 1 video, 0 audio. */
  callType: 0 | 1;
  callDirection: 2;
  participantList: { linkId: string; id: string; name: string; avatarUrl: string }[];
  groupId?: string;
  teamId?: string | null;
  /** The room to join; without it a new call starts. */
  roomId?: string;
  web_password?: string;
  huddle_push?: boolean;
  always_on?: boolean;
  enableCamera?: boolean;
}

enum RequestType {
  call = 0,
  join = 2,
}

export function constructHalyardParameters(request: CallLaunchParameters) {
  const { groupId, teamId, callType, callDirection, participantList, roomId, web_password } = request;
  const call = { groupId, teamId, callType, callDirection, participantList };
  if (roomId) return halyardRequest(RequestType.join, { ...call, roomId, web_password });
  return halyardRequest(RequestType.call, {
    ...call,
    huddle_push: request.huddle_push || undefined,
    always_on: request.always_on || undefined,
    enableCamera: request.enableCamera === false ? false : undefined,
  });
}

export function constructHalyardStartMeetingParameters(payload: CallLaunchParameters) {
  return halyardRequest(RequestType.call, payload);
}

/** The key with which the calls program gets its own access to the back end. */
export function getApiKey(): string {
  return environment.callExtensionApiKey;
}

/** The metaverse program's arguments. The name shares one with its option, so that it can't pass for another option. */
export function generateDefaultWorldParameters(fullName: string): string[] {
  return [`--name=${fullName}`];
}

function halyardRequest(requestType: RequestType, payload: object) {
  return { parameters: JSON.stringify({ requestType, payload }), port: environment.velmoraCallPort };
}
