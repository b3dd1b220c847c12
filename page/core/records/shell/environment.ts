import { LoggerName, LogLevel } from './log';

/** The program's settings, constant from the moment the page starts. */
export type Environment = Readonly<ReturnType<typeof createEnvironment>>;

/** What differs from one installation to the next. Bases have no slash at the end, save `appBaseUrl`. */
export interface Deployment {
  apiBaseUrl: string;
  handlerApiBaseUrl: string;
  /** Gets every message while `aiFeature` is on, and nothing otherwise. */
  aiServiceBaseUrl: string;
  videoAppBaseUrl: string;
  /** A group's share id is appended to it. */
  appBaseUrl: string;
  metaVerseBaseUrl: string;
  teamsBaseUrl: string;
  /** Has a query already. */
  loginUrl: string;
  remoteConfigUrl: string;
  /** The push receiver's WebSocket. */
  pushUrl: string;
  fcmSenderId: string;
  /** Where stored files, pictures and the acknowledgement channel lie; the content policy admits these too. */
  otherOrigins: string[];
  callExtensionApiKey: string;
  mqtt: { protocol: 'ws' | 'wss'; host: string; port: number; path: string; clean: boolean };
  /** Posts the text of each message, received ones too, readable to `aiServiceBaseUrl`. Off unless set. */
  aiFeature?: boolean;
  /** Takes away the attachments of threads, and the handle by which a message is dragged to another chat. */
  hiddenFeature?: boolean;
  /** What is offered. A flag that is left out keeps its value. */
  featureFlags?: Partial<FeatureFlags>;
}

export interface FeatureFlags {
  /** No thread beside a picture in the media viewer. */
  hidePreviewSidebar: boolean;
  /** Notes and tasks can be read and changed, but no new ones written. */
  hideNoteEntry: boolean;
  /** "Message info" in the menu of an own message: who has received and read it. */
  messageInfoModal: boolean;
}

/** The fixed settings, overlaid with those of an installation. Settings that don't exist are left out. */
export function createEnvironment(given: Partial<Deployment> = {}) {
  const deployment: Deployment = {
    apiBaseUrl: '',
    handlerApiBaseUrl: '',
    aiServiceBaseUrl: '',
    videoAppBaseUrl: '',
    appBaseUrl: '',
    metaVerseBaseUrl: '',
    teamsBaseUrl: '',
    loginUrl: '',
    remoteConfigUrl: '',
    pushUrl: '',
    fcmSenderId: '',
    otherOrigins: [],
    callExtensionApiKey: '',
    mqtt: { protocol: 'wss', host: '', port: 443, path: '/mqtt', clean: false },
  };
  const settings = {
    ...deployment,
    hiddenFeature: false,
    aiFeature: false,
    mobileAppUrls: {
      android: 'https://play.google.com/store/search?q=Velmora&c=apps',
      ios: 'https://apps.apple.com/search?term=Velmora',
    },
    velmoraCallSuffix: '',
    velmoraCallPort: '5749',
    websocket: { path: '/connection/websocket' },
    cookieOptions: { path: '/', expires: 91 },
    onlineStatusPublishInterval: 30_000,
    /** Hours. */
    maxAllowedTimeDiffSinceLastAppUse: 648,
    logConfig: {
      logLevel: LogLevel.Info,
      logWithDate: true,
      hideSecureData: true,
      enablePaginationInstrumentation: false,
      enableMediaCacheInstrumentation: false,
      enableUnreadDebug: false,
      logPublisherConfig: [
        { loggerName: LoggerName.console, isActive: false },
        { loggerName: LoggerName.file, isActive: true },
      ],
    },
    mediaQueueConfig: {
      remoteConcurrency: 3,
      dbConcurrency: {
        min: 4,
        max: 16,
        viewportBuffer: 4,
        approxThumbHeightPx: 220,
        overrideStorageKey: 'mediaDbConcurrencyOverride',
      },
    },
  };
  const featureFlags: FeatureFlags = { hidePreviewSidebar: false, hideNoteEntry: true, messageInfoModal: false };
  return { ...overlaid(settings, given), featureFlags: overlaid(featureFlags, given.featureFlags) };
}

function overlaid<Settings extends object>(settings: Settings, given: object = {}): Settings {
  const known = Object.entries(given).filter(([name]) => name in settings);
  return { ...settings, ...Object.fromEntries(known) };
}
