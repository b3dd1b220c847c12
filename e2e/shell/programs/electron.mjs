// Takes the place of Electron's binary for the launcher. FAKE_ELECTRON says whether it "shows" a window, in which somebody signs in,
// "hangs" or "fails".
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';

const { FAKE_ELECTRON: behaviour, VELMORA_DATA: dataFolder } = process.env;
writeFileSync(join(dataFolder, 'electron-start.json'), JSON.stringify({ pid: process.pid, options: process.argv.slice(2) }));
if (behaviour === 'fails') process.exit(1);

for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => process.exit(0));
if (behaviour === 'shows') writeFileSync(join(dataFolder, 'protected-storage'), '{}');
const state = behaviour === 'shows' ? 'shown' : 'starting';
writeFileSync(join(dataFolder, 'running.json'), JSON.stringify({ pid: process.pid, state }));
setTimeout(() => undefined, 90_000);
