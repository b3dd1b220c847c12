/** Which block a message's content gets, and how much room. All of it is known before a single byte has arrived. */
import { normalizeContentType } from '@core/messages/content-json';
import { contentOf, MessageContentType as Type, quoteOf, QuoteType, type RelayJson } from '@core/records';
import { AppUtils } from '@core/utils';

export type ContentBlock = 'picture' | 'audio' | 'file' | 'contact' | 'link';

const BLOCKS: Partial<Record<Type, ContentBlock>> = {
  [Type.image]: 'picture',
  [Type.camera]: 'picture',
  [Type.giphy]: 'picture',
  [Type.video]: 'picture',
  [Type.audio]: 'audio',
  [Type.voice]: 'audio',
  [Type.file]: 'file',
  [Type.contact]: 'contact',
  [Type.webLink]: 'link',
};
const BUBBLE_WIDTHS = { audio: 300, file: 320, contact: 280, link: 346 };
/** What shows of the bubble on both sides of a picture. */
const RIM = 6;
const QUOTED_SIDE = 284;
const MIN_IMAGE_WIDTH = 180;
/** Room for a player's controls, or for a few words on each line of a caption. */
const MIN_USEFUL_WIDTH = 240;

/** Null for a content that has no block of its own. */
export function blockOf(message: RelayJson): ContentBlock | null {
  const type = normalizeContentType(message.contentType);
  const { url, baseUrl } = contentOf(message);
  if (type === Type.webLink && !(url && baseUrl)) return null;
  return (type && BLOCKS[type]) ?? null;
}

/** In pixels. Null for a bubble that is as wide as its text. */
export function bubbleWidthOf(message: RelayJson): number | null {
  const block = blockOf(message);
  return block === 'picture' ? pictureBoxOf(message).width + RIM : block && BUBBLE_WIDTHS[block];
}

export function pictureBoxOf(message: RelayJson): { width: number; height: number } {
  const quote = quoteOf(message);
  if (quote.quoteType === QuoteType.replied || quote.sourceMessageId) return { width: QUOTED_SIDE, height: QUOTED_SIDE };
  const { width, height } = fittedSizeOf(message) ?? AppUtils.getUpdatedHeightAndWidth();
  const needsRoom = message.contentType === Type.video || !!message.msg;
  const minWidth = needsRoom ? MIN_USEFUL_WIDTH : message.contentType === Type.image ? MIN_IMAGE_WIDTH : 0;
  return { width: Math.round(Math.max(width, minWidth)), height: Math.round(height) };
}

/** Null when the sender named no size. */
export function fittedSizeOf(message: RelayJson): { width: number; height: number } | null {
  const content = contentOf(message);
  const [height, width] = [Number(content.height), Number(content.width)];
  const isSize = [height, width].every((side) => Number.isFinite(side) && side > 0);
  return isSize ? AppUtils.getUpdatedHeightAndWidth(height, width) : null;
}
