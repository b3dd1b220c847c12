/** Which block a message's content gets, and how much room. All of it is known before a single byte has arrived. */
import { getUpdatedHeightAndWidth } from '@core/files/media-rules';
import { type BubbleForm, messageKindOf } from '@core/messages/message-kinds';
import { contentOf, MessageContentType as Type, quoteOf, type RelayJson } from '@core/records';

const BUBBLE_WIDTHS: Partial<Record<BubbleForm, number>> = { audio: 300, file: 320, contact: 280, link: 346 };
/** What shows of the bubble on both sides of a picture. */
const RIM = 6;
const MIN_IMAGE_WIDTH = 180;
/** Room for a player's controls, or for a few words on each line of a caption or a quote. */
const MIN_USEFUL_WIDTH = 240;

/** Never nothing: a message that has neither a block nor words says that it can't be shown. */
export function blockOf(message: RelayJson): BubbleForm {
  const { bubble, name } = messageKindOf(message);
  const { url, baseUrl } = contentOf(message);
  if (bubble === 'link' && !(url && baseUrl)) return message.msg ? 'text' : 'card';
  return bubble === 'text' && name && !message.msg ? 'notice' : bubble;
}

/** In pixels. Null for a bubble that is as wide as its text. */
export function bubbleWidthOf(message: RelayJson): number | null {
  const block = blockOf(message);
  return block === 'picture' ? pictureBoxOf(message).width + RIM : (BUBBLE_WIDTHS[block] ?? null);
}

export function pictureBoxOf(message: RelayJson): { width: number; height: number } {
  const { width, height } = fittedSizeOf(message) ?? getUpdatedHeightAndWidth();
  const needsRoom = message.contentType === Type.video || !!message.msg || !!quoteOf(message).sourceMessageId;
  const minWidth = needsRoom ? MIN_USEFUL_WIDTH : message.contentType === Type.image ? MIN_IMAGE_WIDTH : 0;
  return { width: Math.round(Math.max(width, minWidth)), height: Math.round(height) };
}

/** Null when the sender named no size. */
export function fittedSizeOf(message: RelayJson): { width: number; height: number } | null {
  const content = contentOf(message);
  const [height, width] = [Number(content.height), Number(content.width)];
  const isSize = [height, width].every((side) => Number.isFinite(side) && side > 0);
  return isSize ? getUpdatedHeightAndWidth(height, width) : null;
}
