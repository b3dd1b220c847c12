import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { dirname, join, resolve } from 'node:path';

/** Where the shell looks for each native program, and the local back end's script for it. Windows would want an .exe. */
const STUBS = {
  'LinuxHalyard/Velmora Calls/VelmoraCalls': 'calls-program.js',
  'MacHalyard/Velmora Calls.app/Contents/MacOS/VelmoraCalls': 'calls-program.js',
  'LinuxQuovan/quovan.x86_64': 'metaverse-program.js',
};

/** Puts the local back end's calls and metaverse programs into a folder, and gives it as the shell's resources folder. */
export function installStubs(folder) {
  const quoted = (text) => `'${text.replaceAll("'", `'\\''`)}'`;
  for (const [place, script] of Object.entries(STUBS)) {
    const file = join(folder, 'extraResources', place);
    mkdirSync(dirname(file), { recursive: true });
    const command = [process.execPath, resolve('dist/backend/calls', script)].map(quoted).join(' ');
    writeFileSync(file, `#!/bin/sh\nexec ${command} "$@"\n`, { mode: 0o700 });
  }
  return folder;
}

/** For the calls program: on the usual one, a second desktop would call in the name of the first. */
export async function freePort() {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address();
  await once(server.close(), 'close');
  return String(port);
}
