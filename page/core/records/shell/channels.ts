import type { HalyardCall, HalyardLaunchParameters } from './calls';
import {
  NOTIFICATION_RECEIVED,
  NOTIFICATION_SERVICE_ERROR,
  NOTIFICATION_SERVICE_STARTED,
  START_NOTIFICATION_SERVICE,
  TOKEN_UPDATED,
} from './channel-names';
import type {
  DownloadRequest,
  FileReadRequest,
  MediaCompressionAnswer,
  MediaCompressionRequest,
  StoredPayload,
  UrlMetaData,
} from './files';
import type { LogMessagePayload } from './log';
import type { PlatformName } from './platform';

/** The payload of a message that is its own content. */
export type NoPayload = Record<string, never> | undefined;

/** What the page tells the shell, by channel. */
export interface PageMessages {
  'all-interval-cleared': { cleared: boolean };
  'restart-app': NoPayload;
  'restart-for-logout': NoPayload;
  'context-menu': ContextMenuRequest;
  'notification-click': { clicked: boolean };
  'notification-badge-count': { count: number };
  download: DownloadRequest;
  'download-abort': { properties: { downloadId: string; clear: boolean } };
  /** The full path of a saved file. */
  showItemInFolder: string;
  'video:compress': MediaCompressionRequest;
  'image:compress': MediaCompressionRequest;
  /** Of either kind. A cancelled one gets no answer. */
  'compression:cancel': { messageId: string };
  'file-read': FileReadRequest;
  'open-halyard': HalyardLaunchParameters;
  'make-halyard-call': HalyardCall;
  'open-halyard-settings': { port: string };
  'close-halyard': NoPayload;
  /** The metaverse program's arguments. */
  'open-quovan': string[];
  'save-message-payload': StoredPayload;
  'update-message-payload': StoredPayload;
  'request-message-payload': NoPayload;
  'save-ack-payload': StoredPayload;
  'update-ack-payload': StoredPayload;
  'request-ack-payload': NoPayload;
  'log-message': LogMessagePayload;
  'log-cleanup': NoPayload;
  /** The push project's sender id. */
  [START_NOTIFICATION_SERVICE]: string;
}

/** What the page tells the shell and waits for. */
export interface BlockingMessages {
  'update-badge': number | null;
}

/** What the page asks the shell, with the answers. */
export interface Questions {
  /** The link of the first start, given once; else the empty text. */
  getSharedUrl: { data: NoPayload; answer: string };
  /** True for dark colours. */
  'get-browser-theme': { data: NoPayload; answer: boolean };
  'app-info-request': { data: NoPayload; answer: AppInfoResponse };
  'get-url-meta-data': { data: { url: string; userAgent?: string }; answer: UrlMetaData };
}

/** What the shell tells the page, by channel. Errors travel as their text. */
export interface ShellMessages {
  'share-url': { data: string };
  'app-closing': boolean;
  'browser-window': 'focus' | 'blur';
  /** False while the window is hidden or minimised. */
  'window-shown': boolean;
  'current-platform': PlatformName;
  'app-version': { version: string };
  'update-browser-theme': boolean;
  'download complete': { uri: string; downloadId: string; srcPreview: boolean };
  'download-progress': { downloadId: string; progress: { loaded: number; total?: number } };
  'download-aborted': { downloadId: string; clear: boolean; error?: string };
  /** The download's id. */
  'download not saved': string;
  'compression:complete': MediaCompressionAnswer;
  'compression:error': MediaCompressionAnswer;
  'file-read-complete': FileReadRequest & { data: string };
  'file-read-error': { data: string; messageId: string };
  'message-payload-response': { data: StoredPayload[] };
  'ack-payload-response': { data: StoredPayload[] };
  /** A call was asked for. */
  'no calls program': NoPayload;
  'print-log': { isError: boolean; msg: string; data: unknown };
  /** The push token. */
  [NOTIFICATION_SERVICE_STARTED]: string;
  [TOKEN_UPDATED]: string;
  [NOTIFICATION_SERVICE_ERROR]: string;
  [NOTIFICATION_RECEIVED]: PushMessage;
}

export interface AppInfoResponse {
  platform: PlatformName;
  appVersion: string;
  deviceId: string;
  deviceName: string;
  appName: string;
  shouldUseDarkColors: boolean;
  isFocus: boolean;
}

/** What the menu of the right-click under way must offer. */
export interface ContextMenuRequest {
  value: 'chat' | 'web-link' | 'text-area' | 'other';
  isTextSelected?: boolean;
  /** The link's address. */
  message?: string;
  suggestionList?: string[];
}

export interface PushMessage {
  /** The inner `data` is JSON text. */
  data?: { type?: string; data?: string };
}
