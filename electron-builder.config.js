/** Installers for the system on which this runs; README says what they need. Run by itself, it looks whether that is there. */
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

const wanted = process.env.VELMORA_EDITION ?? 'main';
if (!Object.hasOwn(EDITIONS, wanted))
  giveUp(`There is no edition "${wanted}". VELMORA_EDITION is one of: ${Object.keys(EDITIONS).join(', ')}.`);
const { name, appId, title, scheme, icon } = EDITIONS[wanted];

const suffix = process.platform === 'win32' ? '.exe' : '';
const needed = ['deployment.json', `extraResources/ffmpeg${suffix}`, `extraResources/ffprobe${suffix}`];
const missing = needed.filter((file) => !existsSync(file));
if (missing.length > 0) giveUp(`Missing in the project's folder: ${missing.join(', ')}. README says what they are.`);

const appBaseUrl = addressOfBackEnd();
if (!URL.canParse(appBaseUrl)) giveUp('deployment.json must hold the JSON of a deployment, with its appBaseUrl.');
const hasCertificate = !!(process.env.CSC_LINK || process.env.CSC_NAME);

export default {
  appId,
  productName: title,
  electronVersion: JSON.parse(readFileSync('package.json', 'utf8')).devDependencies.electron,
  // The shell tells the editions apart by the name; Linux finds a window's icon and links by the desktop file.
  extraMetadata: { name, desktopName: `${name}.desktop`, homepage: appBaseUrl },
  directories: { app: 'dist/shell', output: `release/${name}` },
  // The build is whole. Without packages of its own, the packager would add those of the project.
  files: ['**/*', '!node_modules', { from: '../..', filter: 'deployment.json' }],
  // Licences can be read, and libheif's lets everybody put another version in its place: the packed archive allows neither.
  asarUnpack: ['**/licences.txt', 'app/assets/libheif/**'],
  npmRebuild: false,
  icon: `dist/shell/assets/${icon}`,
  extraResources: ['extraResources/**'],
  protocols: { name: title, schemes: [scheme] },
  electronFuses: {
    runAsNode: false,
    enableNodeOptionsEnvironmentVariable: false,
    enableNodeCliInspectArguments: false,
    enableEmbeddedAsarIntegrityValidation: true,
    onlyLoadAppFromAsar: true,
    grantFileProtocolExtraPrivileges: false,
  },
  toolsets: { appimage: '1.0.3' }, // the default one needs a library that current systems have dropped
  linux: {
    target: ['deb', 'AppImage'],
    category: 'Network;InstantMessaging',
    executableName: name,
    syncDesktopName: true,
    maintainer: `Velmora <noreply@${new URL(appBaseUrl).hostname}>`, // a package without an address is refused
  },
  mac: {
    target: 'dmg',
    category: 'public.app-category.social-networking',
    extendInfo: { LSFileQuarantineEnabled: true }, // marks saved files as coming from others
    // Apple's chips start nothing unsigned, and the fuses above break the signature that Electron comes with.
    ...(hasCertificate ? {} : { identity: '-', hardenedRuntime: false }),
  },
  // The id that the program gives itself: Windows shows no notification of one that no shortcut has.
  win: { target: 'nsis', appId: title },
};

function addressOfBackEnd() {
  try {
    return JSON.parse(readFileSync('deployment.json', 'utf8')).appBaseUrl;
  } catch {
    return undefined;
  }
}

function giveUp(reason) {
  console.error(reason);
  process.exit(1);
}
