/*
 * Signs addresses, takes files by PUT and gives them back by GET or HEAD, from a folder or from
 * memory. The form of the id decides the path: a plain one needs a signature for reading, one with
 * an ending is served without. Both need a signature for the upload. The switches can inject
 * faults on the way, and what is written is noted in the traffic log.
 */
import { createHmac, randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { extname, join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';
import { isScripted } from '../addresses';
import type { Switches } from '../control/switches';
import type { TrafficLog } from '../control/traffic-log';
import { allowOtherOrigins, type Exchange, hangUp, refuse, send } from '../http/exchange';
import { isSameSecret, randomSecret } from '../secrets';
import type { Store } from '../store';

export interface StorageSettings {
  origin: string;
  /** Without one the files lie in memory. */
  folder?: string;
  /** Seconds for which a signed address serves. */
  addressLife?: number;
}

const WEEK = 7 * 24 * 60 * 60;
/**
 * Matches what `randomUUID` gives, with or without the ending. It admits no slash and no other
 * dot, so an id that passed cannot lead out of the folder when it is joined to it.
 */
const FILE_ID = /^[0-9a-f-]{36}(\.jpeg)?$/;
const LOGGED_BYTES = 4096;
/**
 * Ten pieces with 300 ms before each stretch a download to about three seconds.
 */
const SLOW = { pieces: 10, pause: 300 };

/** Stored files: attachments behind signed, expiring addresses, and avatars behind plain ones. It knows no tokens. */
export class ObjectStorage {
  private readonly signingKey: string;
  private readonly inMemory = new Map<string, Buffer>();
  /** What is to happen when an avatar has arrived, by file id. */
  private readonly awaited = new Map<string, () => void>();

  constructor(
    store: Store,
    private readonly settings: StorageSettings,
    private readonly switches: Switches,
    private readonly log: TrafficLog,
  ) {
    // The key comes from the store, so with a journal the addresses signed before a restart still
    // hold after it.
    this.signingKey = store.constant('storage-key', randomSecret);
    if (settings.folder) mkdirSync(settings.folder, { recursive: true, mode: 0o700 });
  }

  newUpload(): { fileId: string; url: string } {
    const fileId = randomUUID();
    return { fileId, url: this.signedUrl('PUT', fileId) };
  }

  /**
   * The callback waits in memory under the new id until the PUT for it has been stored, and runs
   * once.
   */
  newPictureUpload(onStored: (fileId: string) => void): string {
    const fileId = `${randomUUID()}.jpeg`;
    this.awaited.set(fileId, () => onStored(fileId));
    return this.signedUrl('PUT', fileId);
  }

  /**
   * Signs without looking whether the file exists; a missing one is refused when the address is
   * used.
   */
  readUrl(fileId: string): string {
    return FILE_ID.test(fileId) ? this.signedUrl('GET', fileId) : refuse(400, 'not the id of a file');
  }

  /** Empty for no picture. */
  pictureUrl(fileId: string): string {
    return fileId && `${this.settings.origin}/${fileId}`;
  }

  /** Stores a picture of the back end's own, and gives its id. */
  addPicture(content: Buffer): string {
    const fileId = `${randomUUID()}.jpeg`;
    this.write(fileId, content);
    return fileId;
  }

  /**
   * The order matters: the origin headers are dealt with before anything is refused, so that a
   * page from another origin can read the refusal too, and the id is checked before it reaches the
   * file system.
   */
  async handle(exchange: Exchange): Promise<void> {
    const { method, url, response } = exchange;
    const isStruck = !isScripted(exchange.request);
    if (isStruck && this.switches.isOffline('storage')) return hangUp(response);
    if (allowOtherOrigins(exchange)) return;
    const fileId = url.pathname.slice(1);
    if (!FILE_ID.test(fileId)) refuse(404, 'no such file');
    if (method === 'PUT') return this.upload(exchange, fileId, isStruck);
    if (method !== 'GET' && method !== 'HEAD') refuse(405, 'files are put and got');
    if (extname(fileId)) return send(response, 200, 'image/jpeg', this.read(fileId));
    return this.download(exchange, fileId);
  }

  private async upload({ request, response, url }: Exchange, fileId: string, isStruck: boolean): Promise<void> {
    this.checkSignature('PUT', fileId, url);
    // Listening for data starts the flow; the connection is cut at the first piece, and nothing is
    // stored.
    if (isStruck && this.switches.is('file', 'broken-upload', fileId)) return void request.once('data', () => request.destroy());
    // Neither reads the body nor answers, so the sender is left waiting.
    if (isStruck && this.switches.is('file', 'stalled-upload', fileId)) return;
    // The whole body is collected and written before the answer, so whoever hears of success can
    // read the file. The callback comes later still, for the same reason.
    this.write(fileId, await buffer(request));
    response.end();
    this.awaited.get(fileId)?.();
    this.awaited.delete(fileId);
  }

  private async download({ response, url }: Exchange, fileId: string): Promise<void> {
    // Checked before a fault is taken, so a request with a bad signature uses up none.
    this.checkSignature('GET', fileId, url);
    // The test passes over the values that are meant for uploads and for renewed addresses.
    const fault = this.switches.take('file', fileId, (value) => !value.endsWith('-upload') && value !== 'no-regeneration');
    if (fault === 'forbidden' || fault === 'forbidden-once') refuse(403, 'the address has expired');
    if (fault === 'error') refuse(500, 'the storage failed');
    // A copy, since `read` may give the very buffer in memory, and the changed byte would
    // otherwise stay in the stored file.
    const content = Buffer.from(this.read(fileId));
    if (fault === 'changed-byte') content[0] ^= 1;
    response.writeHead(200, { 'content-type': 'application/octet-stream', 'content-length': content.length });
    if (fault !== 'slow') return void response.end(content);
    // 1005 bytes make pieces of 101, nine full ones and a last of 96. An empty file makes no
    // piece, as the loop does not run.
    const pieceSize = Math.ceil(content.length / SLOW.pieces);
    for (let start = 0; start < content.length; start += pieceSize) {
      // The pause does not keep the process alive by itself.
      await sleep(SLOW.pause, undefined, { ref: false });
      response.write(content.subarray(start, start + pieceSize));
    }
    response.end();
  }

  private signedUrl(method: string, fileId: string): string {
    // Seconds become milliseconds here: a life of 600 adds 600,000 to the present time.
    const expires = String(Date.now() + (this.settings.addressLife ?? WEEK) * 1000);
    return `${this.settings.origin}/${fileId}?expires=${expires}&signature=${this.signature(method, fileId, expires)}`;
  }

  /**
   * The signature is compared first, so the expiry that is then read is one that was signed here.
   */
  private checkSignature(method: string, fileId: string, { searchParams }: URL): void {
    const expires = searchParams.get('expires') ?? '';
    if (!isSameSecret(searchParams.get('signature') ?? '', this.signature(method, fileId, expires))) refuse(403, 'not signed');
    if (Number(expires) < Date.now()) refuse(403, 'the address has expired');
  }

  private signature(...parts: string[]): string {
    // A change to the method, the id or the expiry gives another signature. The base64url alphabet
    // needs no escaping in a query.
    return createHmac('sha256', this.signingKey).update(parts.join(' ')).digest('base64url');
  }

  private write(fileId: string, content: Buffer): void {
    if (this.settings.folder) writeFileSync(join(this.settings.folder, fileId), content);
    else this.inMemory.set(fileId, content);
    // The log gets the full size but at most the first 4096 bytes, which make 5464 characters of
    // base64.
    this.log.add({ kind: 'object', fileId, size: content.length, head: content.toString('base64', 0, LOGGED_BYTES) });
  }

  /**
   * With a folder the map stays empty, so a file missing there ends in the 404 as well.
   */
  private read(fileId: string): Buffer {
    const path = this.settings.folder && join(this.settings.folder, fileId);
    return (path && existsSync(path) ? readFileSync(path) : this.inMemory.get(fileId)) ?? refuse(404, 'no such file');
  }
}
