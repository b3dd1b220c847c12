/*
 * Takes a native calls program through its whole life from a bare page: launch, requests over a
 * local port, restart after an exit, stop, and the end of the shell. Scripts stand at the places
 * of the native programs and report through a notes file, which the test reads again and again.
 * Starts are counted from the beginning of the test, so a step that is added or moved shifts the
 * indexes of those after it.
 */
import { once } from 'node:events';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import type { HalyardLaunchParameters } from '@core/records';
import { temporaryFolder } from '../../shell/testing/fixtures';
import { isAlive } from '../support/processes';
import { installProgram, startBareShell } from './bare-shell';

interface Note {
  start?: { pid: number; launchFile: string; mode: number; text: string };
  request?: { connection: number; text: string };
  metaverse?: string[];
}

const PARAMETERS: HalyardLaunchParameters = {
  caller: '+4915',
  callerName: 'Ana',
  callerAvatarUrl: 'photo',
  userId: 'u',
  linkId: 'l',
  groupId: '',
  suffix: '-beta',
  deviceId: 'd',
  encryptedDeviceId: 'e',
  encryptionVersion: '1',
  deviceType: 'linux',
  accessToken: 'secret-a',
  refreshToken: 'secret-r',
  mqttClient: 'c',
  mqttCeClient: 'ce',
  mqttUser: 'mu',
  mqttPassword: 'secret-p',
  mqtt: { url: 'relay', port: 443, websocket: true, serverPath: '/mqtt', ssl: true, sslConfig: {}, topicPrefix: 'v' },
};

/**
 * Compared as a string, so the order of the keys counts too. The MQTT user and password move into
 * the mqtt object, while the suffix is left out: it only picks the executable, here
 * VelmoraCalls-beta.
 */
const LAUNCH_FILE =
  '{"pwaMobile":"+4915","pwaName":"Ana","pwaAvatarUrl":"photo","pwaUserId":"u","pwaLinkId":"l","DeviceId":"d",' +
  '"userDeviceIdVersion":"1","userEncryptedDeviceId":"e","DeviceType":"linux","accessToken":"secret-a","refreshToken":"secret-r",' +
  '"mqtt":{"url":"relay","port":443,"user":"mu","password":"secret-p","websocket":true,"serverPath":"/mqtt","ssl":true,' +
  '"sslConfig":{},"mqttClient":"c","mqttCeClient":"ce","topicPrefix":"v"},"groupId":""}';

it('starts, feeds, restarts and stops the calls program, and starts the metaverse program', async () => {
  const folder = temporaryFolder();
  const notesFile = join(folder, 'notes');
  writeFileSync(notesFile, '');
  installProgram('calls.mjs', join(folder, 'extraResources/LinuxHalyard/Velmora Calls/VelmoraCalls-beta'));
  installProgram('metaverse.mjs', join(folder, 'extraResources/LinuxQuovan/quovan.x86_64'));
  const port = await freePort();
  const program = await startBareShell({ env: { VELMORA_RESOURCES: folder, PROGRAM_NOTES: notesFile, CALLS_PORT: port } });
  let { page } = program;

  // The pattern takes only lines that end in a line break, so a note that is still being written
  // is not parsed too early. An empty file gives no match, hence the empty list.
  const noted = <Kind extends keyof Note>(kind: Kind) =>
    (readFileSync(notesFile, 'utf8').match(/.+\n/g) ?? [])
      .map((line) => (JSON.parse(line) as Note)[kind])
      .filter((entry) => !!entry);
  const start = (index: number) => vi.waitUntil(() => noted('start')[index], 90_000);
  // Joins the requests of all starts so far, so a check on it covers their order as well.
  const received = () =>
    noted('request')
      .map(({ text }) => text)
      .join('');
  // Reads the page variable at each call, and so reaches the new page after the restart below.
  const open = () => page.evaluate((parameters) => bridge.send('open-halyard', parameters), PARAMETERS);
  const call = (parameters: string) => page.evaluate((call) => bridge.send('make-halyard-call', call), { parameters, port });
  const hasGone = ({ pid, launchFile }: { pid: number; launchFile: string }) =>
    expect.poll(() => isAlive(pid) || existsSync(launchFile)).toBe(false);

  // Nothing has been opened yet and the port is free, so this request is lost. The exact
  // comparison further down shows that it is not delivered later.
  await call('{"lost":true}');
  await expect.poll(() => program.logs()).toContain('halyard error received from the server');
  const answer = page.evaluate(
    ([parameters, port]) =>
      new Promise((resolve) => {
        // Listens before it sends, so that the answer cannot slip by. No program is installed
        // under this suffix.
        bridge.on('no calls program', () => resolve('none'));
        bridge.send('open-halyard', { ...parameters, suffix: '-of-another-edition' });
        bridge.send('make-halyard-call', { parameters: '{"unheard":true}', port });
      }),
    [PARAMETERS, port] as const,
  );
  expect(await answer).toBe('none');
  // In one go, so that the requests come before the program listens.
  await page.evaluate(
    ([parameters, port]) => {
      bridge.send('open-halyard', parameters);
      bridge.send('make-halyard-call', { parameters: '{"web_password":"secret-w"}', port });
      bridge.send('open-halyard-settings', { port });
    },
    [PARAMETERS, port] as const,
  );
  // The launch file holds tokens and a password, so only its owner may read it.
  expect(await start(0)).toMatchObject({ mode: 0o600, text: LAUNCH_FILE });
  await expect.poll(received).toBe('{"web_password":"secret-w"}{"requestType":1,"payload":{}}');
  expect(noted('request').at(-1)?.connection).toBe(1);

  // Exit code 113 brings a new start with the same launch file; after exit code 1 the count stays
  // at two until the next call wakes the program.
  await call('{"exitWith":113}');
  expect((await start(1)).text).toBe(LAUNCH_FILE);
  await hasGone(await start(0));

  await call('{"exitWith":1}');
  await hasGone(await start(1));
  expect(noted('start')).toHaveLength(2);
  await call('{"wakes":1}');
  await call('{"follows":2}');
  await expect.poll(received).toMatch(/\{"wakes":1\}\{"follows":2\}$/);

  await page.evaluate(() => bridge.send('close-halyard'));
  await hasGone(await start(2));

  // The name holds characters that a command shell would act on, and must arrive as one unchanged
  // argument.
  await page.evaluate(() => bridge.send('open-quovan', ['--name', 'Ana; $(reboot)']));
  await expect.poll(() => noted('metaverse')).toEqual([['--name', 'Ana; $(reboot)']]);

  await open();
  const killed = await start(3);
  await program.kill();
  // Shows that the kill left the launch file behind; otherwise its absence after the next start
  // would prove nothing.
  expect(existsSync(killed.launchFile)).toBe(true);
  page = await program.start();
  await hasGone(killed);

  await open();
  const last = await start(4);
  await program.chooseInMenu('Exit Velmora');
  await program.ended();
  await hasGone(last);
  // The tokens and both passwords all begin with this prefix, so one search covers them.
  expect(program.logs()).not.toContain('secret-');
});

/**
 * Port 0 lets the system choose. The number is read before closing, as a closed server has no
 * address, and the port is free again on return.
 */
async function freePort(): Promise<string> {
  const server = createServer().listen(0, 'localhost');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  await once(server.close(), 'close');
  return String(port);
}
