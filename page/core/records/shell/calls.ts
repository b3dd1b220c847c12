/** What the calls program needs to act for the user. Holds secrets: never logged. */
export interface HalyardLaunchParameters {
  caller: string;
  callerName: string;
  callerAvatarUrl: string;
  userId: string;
  linkId: string;
  deviceId: string;
  encryptedDeviceId: string;
  encryptionVersion: string | number;
  deviceType: string;
  accessToken: string;
  refreshToken: string;
  mqttClient: string;
  mqttCeClient: string;
  mqttUser: string;
  mqttPassword: string;
  /** The back end's relay settings, passed on unread. */
  mqtt: Partial<Record<'url' | 'port' | 'websocket' | 'serverPath' | 'ssl' | 'sslConfig' | 'topicPrefix', unknown>>;
  groupId: string;
  /** Appended to the program's file name. */
  suffix: string;
}

/** One request to the calls program. */
export interface HalyardCall {
  /** The request as JSON text. It may hold a room's password: never logged. */
  parameters: string;
  port: string;
}
