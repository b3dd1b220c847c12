/*
 * Answers requests under the program's own scheme: with a piece of media if there is one for the
 * address, else with a file of the built page, else with index.html. The policy is computed once
 * at setup and sent with each file.
 */
import { readFile } from 'node:fs/promises';
import { extname, join, sep } from 'node:path';
import { app, protocol } from 'electron';
import { environment } from '../app-settings';
import { media } from '../handlers/services';
import { contentPolicy } from './content-policy';

const CONTENT_TYPES: Record<string, string> = {
  '.css': 'text/css',
  '.gif': 'image/gif',
  '.html': 'text/html',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript',
  '.json': 'application/json',
  '.mjs': 'text/javascript',
  '.mp3': 'audio/mpeg',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.wasm': 'application/wasm',
  '.wav': 'audio/wav',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
};

export const pageFolder = join(app.getAppPath(), 'app');

/**
 * Electron accepts this only before the app is ready.
 */
export function registerPageScheme(scheme: string): void {
  protocol.registerSchemesAsPrivileged([
    { scheme, privileges: { standard: true, secure: true, supportFetchAPI: true, stream: true, codeCache: true } },
  ]);
}

/** Serves the built page under the scheme, each file with the content security policy. */
export function setupContentSecurityPolicy(scheme: string): void {
  const policy = contentPolicy(environment);
  const serve = async (file: string) => {
    const type = CONTENT_TYPES[extname(file)] ?? 'application/octet-stream';
    return new Response(await readFile(file), { headers: { 'content-type': type, 'content-security-policy': policy } });
  };

  protocol.handle(scheme, async ({ url }) => {
    const piece = media.takePiece(url);
    if (piece) return new Response(new Uint8Array(piece));
    try {
      // The await matters: a read that fails must reject inside this try to reach the fallback.
      return await serve(fileAt(url));
    } catch {
      // The bare path / ends here as well, since it names the folder itself, which cannot be read
      // as a file.
      return serve(join(pageFolder, 'index.html')); // the page routes by path
    }
  });
}

function fileAt(url: string): string {
  const file = join(pageFolder, decodeURIComponent(new URL(url).pathname));
  // An encoded slash survives URL parsing, so /..%2Fapp-old/x decodes and joins to a sibling
  // folder. The separator keeps app-old from passing as app.
  if (!file.startsWith(pageFolder + sep)) throw new Error('Outside the folder of the page');
  return file;
}
