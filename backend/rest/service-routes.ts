import type { AckChannelConfig, Success, UpdateDescriptor } from '@core/records';
import { PATHS, socketOrigin } from '../addresses';
import { isPhone } from '../directory/accounts';
import { type Body, choiceOf, optionalTextOf, refuse, textOf, textsOf } from '../http/exchange';
import type { Services } from '../services';
import { type Api, DONE } from './api';

const FAR_AHEAD = '99.0.0';
const UPDATES = {
  newer: { version_name: FAR_AHEAD, version_code: FAR_AHEAD },
  mandatory: { version_name: FAR_AHEAD, version_code: FAR_AHEAD, minversion_code: FAR_AHEAD },
  'phone-too-old': { android_min_version: FAR_AHEAD },
};

/** Configuration, updates, sequence ids and counts. */
export function addServiceRoutes(api: Api, services: Services, programVersion: string): void {
  const { origin, deployment, tokens, switches, sequences, counts, groups } = services;

  api.route('GET', '/config/mqtt', () => {
    const { host, port, path } = deployment.mqtt;
    return { url: host, port, websocket: true, serverPath: path, ssl: false, sslConfig: {}, topicPrefix: '' };
  });

  api.route('GET', '/v2/config', ({ device: { userId, linkId } }): Success<AckChannelConfig> => {
    const acknowledgementToken = tokens.issue('counts', { userId, linkId });
    return { success: { config: { centrifugo: { acknowledgementUrl: socketOrigin(origin), acknowledgementToken } } } };
  });

  api.openRoute('GET', '/v2/pub/latest', ({ query }): Success<UpdateDescriptor> => {
    const ordered = switches.take('update');
    return {
      success: {
        os: query.get('platform') ?? 'linux',
        version_name: programVersion,
        version_code: programVersion,
        build_type: query.get('build') ?? 'desktop',
        store: `${origin}/dl`,
        is_store_link: false,
        minversion_code: '1.0.0',
        android_min_version: '1.0.0',
        ios_min_version: '1.0.0',
        db_version: 8,
        ...(typeof ordered === 'string' ? UPDATES[ordered] : ordered),
      },
    };
  });

  api.route('GET', '/v2/messaging/sequence', ({ device, linkId, query }) => {
    const local = Number(query.get('cid')) || 0;
    // The phone holds the history, also what never passed this relay.
    if (isPhone(device)) sequences.raise(linkId, local);
    const ordered = device.isScripted ? undefined : switches.take('sequence');
    return { success: { sequence_id: ordered ?? Math.max(local, sequences.of(linkId)) } };
  });

  api.route('POST', '/v2/messaging/ack-count', ({ body, linkId }) => {
    if (groups.find(textOf(body, 'group_id'))?.members.includes(linkId) === false) refuse(403, 'not a member');
    return { success: textsOf(body, 'message_ids').map((messageId) => counts.of(messageId)) };
  });

  api.route('POST', '/relay/subscribe', () => DONE, PATHS.handlerApi);
  api.route('POST', '/relay', () => DONE, PATHS.handlerApi);
  api.openRoute('POST', '/invoke', () => DONE, PATHS.ai);
}

/** Signed addresses of the storage. A file's id is unguessable, and a forwarded message names it under any conversation. */
export function addFileRoutes(api: Api, { storage, switches }: Services): void {
  const helper = (path: string, answer: (body: Body) => object) =>
    api.route('POST', `/helpers${path}`, ({ body }) => answer(body), PATHS.handlerApi);

  function newUpload(body: Body): { url: string; filePath: string } {
    choiceOf(body, 'file_type', ['photo', 'video', 'upload']);
    choiceOf(body, 'target_type', ['user', 'group']);
    const { url, fileId } = storage.newUpload();
    return { url, filePath: fileId };
  }

  helper('/file-upload-url/public', (body) => {
    const upload = newUpload(body);
    return { ...upload, readUrl: storage.readUrl(upload.filePath) };
  });
  helper('/file-signed-url/:conversation', newUpload);
  helper('/file-readonly-url/:conversation', (body) => {
    const fileId = textOf(body, 'filePath');
    return { url: storage.readUrl(fileId), fileId };
  });
  helper('/regenerate-file-readonly-url/:conversation', (body) => {
    const fileId = textOf(body, 'filename');
    return switches.is('file', 'no-regeneration', fileId) ? refuse(500, 'no address') : { url: storage.readUrl(fileId) };
  });
}

export function addCallRoutes(api: Api, { calls, switches, deployment }: Services): void {
  api.route('GET', '/voip/in-progress-rooms', ({ linkId }) => ({ rooms: calls.of(linkId) }));

  api.route('POST', '/voip/web-create-room', ({ body, linkId }) => {
    const room = calls.create(linkId, optionalTextOf(body, 'group_id'), textOf(body, 'call_type'), textOf(body, 'room_id'));
    const web_url = `${deployment.videoAppBaseUrl}/room/${room.initial_room_id}?code=${room.web_password}`;
    return { web_url, web_password: room.web_password };
  });

  // What the calls program and the scripted people do in place of real media connections.
  api.route('POST', '/voip/rooms', ({ body, device, linkId }) => {
    const { room_id } = calls.create(linkId, optionalTextOf(body, 'conversation_id'), textOf(body, 'call_type'));
    return calls.join(room_id, device);
  });
  api.route('POST', '/voip/rooms/:id/join', ({ params: { id }, body, device }) =>
    calls.join(id, device, optionalTextOf(body, 'web_password')),
  );
  api.route('POST', '/voip/rooms/:id/leave', ({ params: { id }, device }) => calls.leave(id, device.userId));
  api.route('DELETE', '/voip/rooms/:id', ({ params: { id }, linkId }) => calls.end(id, linkId));
  api.route('GET', '/voip/program-fault', () => ({ fault: switches.take('calls-stub') }));
}
