import {
  type BlockingMessages,
  NOTIFICATION_RECEIVED,
  NOTIFICATION_SERVICE_ERROR,
  NOTIFICATION_SERVICE_STARTED,
  type PageMessages,
  type Questions,
  type ShellMessages,
  START_NOTIFICATION_SERVICE,
  TOKEN_UPDATED,
} from '@core/records';

/** Written as records, so that the compiler finds a channel that is missing here or unknown to the page. */
const namesOf = <Table>(channels: Record<keyof Table, true>): ReadonlySet<string> => new Set(Object.keys(channels));

export const toShell = namesOf<PageMessages>({
  'all-interval-cleared': true,
  'restart-app': true,
  'restart-for-logout': true,
  'context-menu': true,
  'notification-click': true,
  'notification-badge-count': true,
  download: true,
  'download-abort': true,
  showItemInFolder: true,
  'video:compress': true,
  'image:compress': true,
  'compression:cancel': true,
  'file-read': true,
  'open-halyard': true,
  'make-halyard-call': true,
  'open-halyard-settings': true,
  'close-halyard': true,
  'open-quovan': true,
  'save-message-payload': true,
  'update-message-payload': true,
  'request-message-payload': true,
  'save-ack-payload': true,
  'update-ack-payload': true,
  'request-ack-payload': true,
  'log-message': true,
  'log-cleanup': true,
  [START_NOTIFICATION_SERVICE]: true,
});

export const blocking = namesOf<BlockingMessages>({ 'update-badge': true });

export const asked = namesOf<Questions>({
  getSharedUrl: true,
  'get-browser-theme': true,
  'app-info-request': true,
  'get-url-meta-data': true,
});

export const toPage = namesOf<ShellMessages>({
  'share-url': true,
  'app-closing': true,
  'browser-window': true,
  'window-shown': true,
  'current-platform': true,
  'app-version': true,
  'update-browser-theme': true,
  'download complete': true,
  'download-progress': true,
  'download-aborted': true,
  'download not saved': true,
  'compression:complete': true,
  'compression:error': true,
  'file-read-complete': true,
  'file-read-error': true,
  'message-payload-response': true,
  'ack-payload-response': true,
  'no calls program': true,
  'print-log': true,
  [NOTIFICATION_SERVICE_STARTED]: true,
  [TOKEN_UPDATED]: true,
  [NOTIFICATION_SERVICE_ERROR]: true,
  [NOTIFICATION_RECEIVED]: true,
});

/** What only the bridge script itself tells the shell; the page cannot name these channels. */
export interface BridgeMessages {
  'bridge:listening-for-links': undefined;
}

export interface BridgeBlockingMessages {
  /** The first message of every document; the answer is its environment. */
  'bridge:start': undefined;
  'bridge:read-secrets': undefined;
  /** The answer tells whether they are on the disk. */
  'bridge:write-secrets': Record<string, string>;
}

export interface BridgeQuestions {
  'bridge:open-external': { data: string; answer: void };
  'bridge:open-path': { data: string; answer: string };
}
