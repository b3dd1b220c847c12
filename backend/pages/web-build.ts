import { existsSync, readFileSync, statSync } from 'node:fs';
import { extname, join } from 'node:path';
import { createEnvironment, type Deployment } from '@core/records';
import { PATHS } from '../addresses';
import { type Exchange, refuse, send } from '../http/exchange';

const ENVIRONMENT_SCRIPT = '/environment.js';
const TYPES: Record<string, string> = {
  '.css': 'text/css',
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript',
  '.json': 'application/json',
  '.mjs': 'text/javascript',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.woff2': 'font/woff2',
};

/** Serves the built page to a plain browser, doing for it what the shell would: settings first, and routes by path. */
export function serveWebBuild({ url, response }: Exchange, folder: string, deployment: Deployment): void {
  // The path stays percent-encoded, and parsing the address has resolved its "..", so it cannot leave the folder.
  const path = url.pathname.slice(PATHS.webBuild.length);
  if (path === ENVIRONMENT_SCRIPT) {
    return send(response, 200, TYPES['.js'], `window.environment = ${JSON.stringify(createEnvironment(deployment))};`);
  }
  const file = join(folder, path);
  const start = join(folder, 'index.html');
  if (file !== start && existsSync(file) && statSync(file).isFile()) {
    return send(response, 200, TYPES[extname(file)] ?? 'application/octet-stream', readFileSync(file));
  }
  if (file !== start && extname(path)) refuse(404, 'no such file');
  if (!existsSync(start)) refuse(503, 'the page is not built: run "npm run build"');
  const head = `<base href="${PATHS.webBuild}/"><script src="${PATHS.webBuild}${ENVIRONMENT_SCRIPT}"></script>`;
  send(response, 200, TYPES['.html'], readFileSync(start, 'utf8').replace(/<base [^>]*>/, head));
}
