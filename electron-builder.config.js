/**
 * Installers for the system on which this runs: `npm run package`, or `VELMORA_EDITION=agent npm run package`.
 * From the project's folder it takes `deployment.json`, the addresses and keys of the back end, and
 * `extraResources/`, this system's native programs: ffmpeg, ffprobe, the calls and the metaverse program.
 */
import { existsSync, readFileSync } from 'node:fs';

const EDITIONS = {
  main: { name: 'velmora', appId: 'com.qvr.velm', title: 'Velmora', scheme: 'qvr-chat', icon: 'icon.png' },
  agent: {
    name: 'velmora-agent',
    appId: 'com.qvr.velm-agent',
    title: 'Velmora Agent',
    scheme: 'qvr-chat-agent',
    icon: 'icon_agent.png',
  },
};

const { name, appId, title, scheme, icon } = EDITIONS[process.env.VELMORA_EDITION ?? 'main'];
if (!existsSync('deployment.json')) throw new Error('deployment.json is missing: the program would know no back end.');

export default {
  appId,
  productName: title,
  electronVersion: JSON.parse(readFileSync('package.json', 'utf8')).devDependencies.electron,
  extraMetadata: { name }, // the shell tells the editions apart by it
  directories: { app: 'dist/shell', output: `release/${name}` },
  files: ['**/*', { from: '../..', filter: 'deployment.json' }],
  icon: `dist/shell/assets/${icon}`,
  extraResources: ['extraResources/**'],
  asarUnpack: ['node_modules/sharp/**', 'node_modules/@img/**'],
  protocols: { name: title, schemes: [scheme] },
  electronFuses: {
    runAsNode: false,
    enableNodeOptionsEnvironmentVariable: false,
    enableNodeCliInspectArguments: false,
    enableEmbeddedAsarIntegrityValidation: true,
    onlyLoadAppFromAsar: true,
    grantFileProtocolExtraPrivileges: false,
  },
  linux: { target: 'AppImage', category: 'Network;InstantMessaging', executableName: name },
  mac: { target: 'dmg', category: 'public.app-category.social-networking' },
  win: { target: 'nsis' },
};
