/** Saves an address into the Downloads folder; decrypted, when it comes with a key. */
export interface DownloadRequest {
  url: string;
  /** Base64, like the IV; empty for a file that needs no decryption. */
  attachmentKey: string;
  attachmentIV: string;
  properties: { filename: string; extension?: string; downloadId: string; srcPreview: boolean };
}

/** The error of a download that the server turned down; the page tells an expired address by it. */
export function refusalText(status: number): string {
  return `The server answered ${status}`;
}

/** So much of a file goes to the page at a time. */
export const FILE_PIECE_BYTES = 16 * 1024 * 1024;

/** Where the page stood in a send when it asked the shell; it comes back unread with the answer. */
export interface SendContext {
  threadId?: string;
  currentThreadRootMessage?: unknown;
  msg?: unknown;
  isReplying?: boolean;
  quoteJson?: unknown;
  layout?: string;
}

export interface MediaCompressionRequest extends SendContext {
  messageId: string;
  /** None for the picture on the clipboard. */
  filePath?: string;
  fileName: string;
  /** The source's type, under either name. */
  mimeType?: string;
  contentType?: string;
  threadType?: string;
  replyThreadId?: string;
  retry?: boolean;
}

export interface MediaCompressionAnswer extends Omit<MediaCompressionRequest, 'filePath' | 'contentType'> {
  /** A data address; empty when no file could be read, and for a large one. */
  data: string;
  /** Where the page reads such a file, piece by piece. A converted one is gone after its last piece. */
  largeFilePath?: string;
  mimeType: string;
  /** The source, from which a retry starts again. */
  absoluteFilePath: string;
}

export interface FileReadRequest extends SendContext {
  messageId: string;
  filePath: string;
  /** Asks for the piece that begins at this byte, in place of the whole file. The last piece is the first that is short. */
  offset?: number;
  fileName?: string;
  conversationId?: string;
  conversationType?: string;
  isActualSize?: boolean;
}

/** A record that the shell keeps in a file named by its id. */
export interface StoredPayload {
  id: string;
  [field: string]: unknown;
}

/** The preview of a web address. */
export interface UrlMetaData {
  /** After redirects. */
  url: string;
  /** The address that was asked for. */
  reqUrl: string;
  title: string;
  siteName?: string;
  description?: string;
  mediaType: string;
  contentType: string;
  charset: string;
  images: string[];
  videos: string[];
  favicons: string[];
  /** A data address. */
  thumbimageBase64?: string;
  thumbUrl?: string;
}
