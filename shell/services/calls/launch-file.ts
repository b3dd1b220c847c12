/*
 * Turns launch parameters into a JSON file for the calls program: the fields are renamed and
 * regrouped, then written under a fresh name. The path that comes back is what the program gets as
 * `--path`, and removing the file is left to the caller.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { HalyardLaunchParameters } from '@core/records';
import { writePrivateFile } from '../storage/private-file';

/** Writes what the calls program reads at its start, tokens included, and gives the file's path. */
export function writeLaunchFile(folder: string, parameters: HalyardLaunchParameters): string {
  // A new name for each launch: a stopped run deletes its own file when its exit is reported,
  // which may be after its successor's was written.
  const path = join(folder, `${randomUUID()}.json`);
  writePrivateFile(path, JSON.stringify(halyardConfigFile(parameters)));
  return path;
}

function halyardConfigFile(parameters: HalyardLaunchParameters) {
  // `mqttUser`, `mqttPassword` and the two client fields lie beside `parameters.mqtt`, but go
  // inside `mqtt` in the file.
  const { url, port, websocket, serverPath, ssl, sslConfig, topicPrefix } = parameters.mqtt;
  return {
    pwaMobile: parameters.caller,
    pwaName: parameters.callerName,
    pwaAvatarUrl: parameters.callerAvatarUrl,
    pwaUserId: parameters.userId,
    pwaLinkId: parameters.linkId,
    DeviceId: parameters.deviceId,
    userDeviceIdVersion: parameters.encryptionVersion,
    userEncryptedDeviceId: parameters.encryptedDeviceId,
    DeviceType: parameters.deviceType,
    accessToken: parameters.accessToken,
    refreshToken: parameters.refreshToken,
    mqtt: {
      url,
      port,
      user: parameters.mqttUser,
      password: parameters.mqttPassword,
      websocket,
      serverPath,
      ssl,
      sslConfig,
      mqttClient: parameters.mqttClient,
      mqttCeClient: parameters.mqttCeClient,
      topicPrefix,
    },
    groupId: parameters.groupId,
  };
}
