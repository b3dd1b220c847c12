/** One attempt to save a file, from step to step. */
import { contentOf, type DownloadState, type DownloadStatus, type RelayJson } from '@core/records';

const UNDER_WAY: DownloadStatus[] = ['pending', 'progress', 'processing', 'canAlreadyBeDownloaded'];
const KB = 1024;
const MB = KB * KB;
const SHORT_NAME_LENGTH = 16;

export function newDownloadState(message: RelayJson): DownloadState {
  const { name, size } = contentOf(message);
  const fileName = name || 'Attachment';
  return {
    id: crypto.randomUUID(),
    downloadId: message.messageId,
    fileId: fileName,
    ...named(fileName),
    status: 'pending',
    createAt: Date.now(),
    downloaded: 0,
    downloadedFormatted: '0',
    ...sized(Number(size) || undefined),
    completionPercentage: '0',
    completionPercentageLastDisplayed: 0,
    downloadedLocation: null,
    downloadedToPc: false,
    payload: message,
    sourceConversationId: message.conversationRefId,
  };
}

export function isUnderWay(state: DownloadState | null): boolean {
  return !!state && UNDER_WAY.includes(state.status);
}

export function sized(bytes: number | undefined): Pick<DownloadState, 'total' | 'unformattedTotalSize'> {
  return { total: getFormattedSize(bytes), unformattedTotalSize: bytes };
}

/** Null for a step too small to be seen: a report comes with every few kilobytes. */
export function progressed(state: DownloadState, loaded: number, reportedTotal?: number): Partial<DownloadState> | null {
  const size = state.unformattedTotalSize ?? (Number(reportedTotal) || undefined);
  const percent = size ? Math.min(100, (loaded / size) * 100) : 0;
  const isVisible = size ? percent - state.completionPercentageLastDisplayed > 1 : loaded - state.downloaded > MB / 10;
  if (state.status === 'progress' && !isVisible) return null;
  return {
    status: 'progress',
    downloaded: loaded,
    downloadedFormatted: getFormattedSize(loaded),
    ...sized(size),
    completionPercentage: percent.toFixed(1),
    completionPercentageLastDisplayed: percent,
  };
}

/** The file may have got another name than it asked for. */
export function completed(location: string): Partial<DownloadState> {
  return { status: 'complete', downloadedToPc: true, downloadedLocation: location, ...named(location.replace(/^.*[/\\]/, '')) };
}

export function getFormattedSize(bytes: number | undefined): string {
  if (bytes === undefined) return 'Unknown Size';
  if (bytes > MB) return `${(bytes / MB).toFixed(1)} MB`;
  if (bytes > KB) return `${Math.round(bytes / KB)} KB`;
  return bytes === 0 ? '0 B' : `${bytes}B`;
}

function named(fileName: string): Pick<DownloadState, 'fileName' | 'viewedFileName'> {
  const isLong = fileName.length > SHORT_NAME_LENGTH + '...'.length;
  return { fileName, viewedFileName: isLong ? `${fileName.slice(0, SHORT_NAME_LENGTH)}...` : fileName };
}
