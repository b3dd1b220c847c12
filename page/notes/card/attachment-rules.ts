/** Which attached messages a strip shows, and what each of its cards says. */
import { isMedia } from '@core/files/file-kinds';
import { formatBytes } from '@core/messages/content-json';
import { resolveMessagePreviewLabel } from '@core/messages/message-preview';
import { getCleanUpMarkdownText } from '@core/messages/plain-text';
import { contentOf, MessageContentType as Type, type RelayJson } from '@core/records';

/** As `--note-attachment-card-width` and `--note-attachment-card-gap` have them. */
const CARD = { width: 116, gap: 8 };
const LINES = 2;

export function compareAttachmentsDesc(a: RelayJson, b: RelayJson): number {
  return b.createAt - a.createAt || b.sequenceId - a.sequenceId;
}

/** When not all fit, one place is kept for the count of the others. A row that is not laid out yet takes all. */
export function visibleAttachmentCount(total: number, rowWidth: number): number {
  const capacity = LINES * Math.max(1, Math.floor((rowWidth + CARD.gap) / (CARD.width + CARD.gap)));
  return rowWidth === 0 || total <= capacity ? total : capacity - 1;
}

/** The label of a file in two pieces, of which only the first may be cut. Other labels have no second piece. */
export function splitLabel(attachment: RelayJson): [stem: string, extension: string] {
  const label = resolveMessagePreviewLabel(attachment);
  const isFile = attachment.contentType === Type.file || attachment.contentType === Type.document;
  const dot = isFile ? label.search(/(?<=.)\.[^.]{1,8}$/) : -1;
  return dot < 0 ? [label, ''] : [label.slice(0, dot), label.slice(dot)];
}

/** For all but a text, which is titled by its sender. */
export function getAttachmentTooltipTitle(attachment: RelayJson): string {
  const isNamedByLabel = [Type.note, Type.contact, Type.webLink].includes(attachment.contentType);
  return (!isNamedByLabel && contentOf(attachment).name) || resolveMessagePreviewLabel(attachment);
}

/** Empty when there is nothing to add to the title. Mentions stay as they are written. */
export function getAttachmentTooltipDescription(attachment: RelayJson): string {
  const { contentType, msg, contactNumber } = attachment;
  const { details, url, size, name } = contentOf(attachment);
  if (contentType === Type.text) return getCleanUpMarkdownText(msg);
  if (contentType === Type.note) return getCleanUpMarkdownText(details);
  if (contentType === Type.webLink) return url ?? '';
  if (contentType === Type.contact) return contactNumber ?? '';
  if (!isMedia(contentType)) return '';
  return [formatBytes(size), /\.[^.]+$/.exec(name ?? '')?.[0]].filter(Boolean).join(' • ');
}
