import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { app, clipboard, session } from 'electron';
import { START_NOTIFICATION_SERVICE } from '@core/records';
import { CallsProgram } from '../../services/calls/calls-program';
import { openQuovan } from '../../services/calls/metaverse-program';
import { trustSystemCertificates } from '../../services/certificates';
import { Downloads } from '../../services/downloads';
import { MediaService } from '../../services/media/media-service';
import { LinkPreviews } from '../../services/previews/link-previews';
import { systemProxies } from '../../services/proxies';
import { PushReceiver } from '../../services/push-receiver';
import { PayloadFiles } from '../../services/storage/payload-files';
import { SecretFile } from '../../services/storage/secret-file';
import { environment, extraResources } from '../app-settings';
import { page } from '../page-link';
import { endpointsOf } from '../window/content-policy';

export const callsProgram = new CallsProgram(extraResources, () => join(app.getPath('userData'), 'calls'));
export const media = new MediaService(readClipboardImage, page.send, () => join(app.getPath('userData'), 'conversions'));

export const downloads = new Downloads(
  () => app.getPath('downloads'),
  () => join(app.getPath('userData'), 'unfinished-downloads.json'),
  endpointsOf(environment),
  page.send,
);

/** Joins the services, which know nothing of windows, to their channels. */
export function handleServices(): void {
  systemProxies.resolve = (address) => session.defaultSession.resolveProxy(address);
  trustSystemCertificates();

  const pushToken = new SecretFile(join(app.getPath('sessionData'), 'push-token'));
  const push = new PushReceiver(environment.pushUrl, pushToken, page.send);
  page.on(START_NOTIFICATION_SERVICE, (senderId) => push.start(senderId));

  callsProgram.removeLeftovers();
  downloads.removeLeftovers();
  page.on('open-quovan', (options) => openQuovan(extraResources, options));
  page.on('open-halyard', (parameters) => callsProgram.openHalyard(parameters));
  page.on('close-halyard', () => callsProgram.close());
  page.on('make-halyard-call', (call) => {
    if (!callsProgram.call(call)) page.send('no calls program', undefined);
  });
  page.on('open-halyard-settings', ({ port }) => callsProgram.openSettings(port));

  for (const family of ['message-payload', 'ack-payload'] as const) {
    const files = new PayloadFiles(tmpdir(), family, page.send);
    page.on(`save-${family}`, (record) => files.save(record));
    page.on(`update-${family}`, ({ id }) => files.remove(id));
    page.on(`request-${family}`, () => files.sendAll());
  }

  page.on('download', (request) => downloads.start(request));
  page.on('download-abort', ({ properties }) => downloads.abortDownload(properties.downloadId, properties.clear));

  page.on('video:compress', (request) => media.compressVideo(request));
  page.on('image:compress', (request) => media.compressImage(request));
  page.on('compression:cancel', ({ messageId }) => media.cancel(messageId));
  page.on('file-read', (request) => media.readFile(request));

  const previews = new LinkPreviews(`Velmora/${app.getVersion()} (link preview)`);
  page.handle('get-url-meta-data', ({ url }) => previews.getUrlMetaData(url));

  // However the program ends, it leaves no child, no half-written download and no converted picture behind.
  app.on('quit', () => {
    callsProgram.killHalyardProcess();
    downloads.cancelAll();
    media.cancelAll();
  });
}

async function readClipboardImage(): Promise<Buffer | undefined> {
  const item = (await clipboard.read()).find(({ types }) => types.includes('image/png'));
  return item && Buffer.from(await (await item.getType('image/png')).arrayBuffer());
}
