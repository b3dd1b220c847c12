/** What an attachment's tile shows, and where the strip of tiles scrolls to. Lengths are pixels. */
import { firstText, normalizeContentType } from '@core/messages/content-json';
import { messageKindOf } from '@core/messages/message-kinds';
import { resolveMessagePreviewIcon, resolveMessagePreviewLabel } from '@core/messages/message-preview';
import { contentOf, MessageContentType as Type, type RelayJson } from '@core/records';
import { canOpenMessageInImageModal, hasThumbnail } from '@media';
import { fittedSizeOf } from '../../render';

const TILE_HEIGHT = 64;
const THUMB_WIDTH = { least: 60, most: 240 };
const LONGEST_EXTENSION = 6;
/** So much of a tile may be cut off, and it still counts as in view. */
const TOLERANCE = 4;

export interface AttachmentRailTile {
  form: 'thumb' | 'text' | 'file' | 'icon';
  icon: string;
  label: string;
  /** Of a thumbnail. */
  displayWidth: number;
  showPlayBadge: boolean;
  /** A thumbnail that doesn't lead to the viewer says what it stands for. */
  showTypeBadge: boolean;
  title: string;
  subtitle: string;
}

/** `snippet` is the message's words as one plain line. */
export function tileOf(message: RelayJson, snippet: string | null): AttachmentRailTile {
  const type = normalizeContentType(message.contentType);
  const { name, fileName, description, details, type: mimeType } = contentOf(message) as Record<string, unknown>;
  const label = resolveMessagePreviewLabel(message);
  const title = textsOf(name, fileName, label)[0];
  const opensViewer = canOpenMessageInImageModal(message);
  const { width, height } = fittedSizeOf(message) ?? { width: 0, height: 1 };
  const { files, bubble } = messageKindOf(message);
  const plainForm = bubble === 'text' || bubble === 'file' ? bubble : 'icon';
  const subtitles = textsOf(description, snippet, details, typeLabelOf(textsOf(name, fileName)[0]), mimeType, type);
  return {
    form: files && hasThumbnail(message) ? 'thumb' : plainForm,
    icon: resolveMessagePreviewIcon(message),
    label,
    displayWidth: Math.min(THUMB_WIDTH.most, Math.max(THUMB_WIDTH.least, (TILE_HEIGHT * width) / height)),
    showPlayBadge: type === Type.video || (type === Type.webLink && opensViewer),
    showTypeBadge: !opensViewer,
    title,
    subtitle: type === Type.text ? (snippet ?? 'Message') : (subtitles.find((text) => text !== title) ?? ''),
  };
}

function typeLabelOf(fileName = ''): string {
  const extension = /\.([^.]+)$/.exec(fileName)?.[1].trim() ?? '';
  return extension.length <= LONGEST_EXTENSION ? extension.toUpperCase() : '';
}

function textsOf(...values: unknown[]): string[] {
  return values.map((value) => firstText(value)).filter(Boolean);
}

type Strip = Pick<Element, 'scrollLeft' | 'clientWidth' | 'scrollWidth'>;

export function scrollStateOf({ scrollLeft, clientWidth, scrollWidth }: Strip): { prev: boolean; next: boolean } {
  return { prev: scrollLeft > TOLERANCE, next: scrollWidth - clientWidth - scrollLeft > TOLERANCE };
}

/** One page on: the nearest tile that is cut off comes to stand at the far edge. Tiles are measured from the strip's start. */
export function resolveAttachmentRailScrollTarget(
  { scrollLeft, clientWidth, scrollWidth }: Strip,
  tiles: readonly { start: number; end: number }[],
  direction: 'prev' | 'next',
): number {
  const most = Math.max(0, scrollWidth - clientWidth);
  if (direction === 'next')
    return Math.min(most, tiles.find(({ end }) => end > scrollLeft + clientWidth + TOLERANCE)?.start ?? most);
  const tile = tiles.findLast(({ start }) => start < scrollLeft - TOLERANCE);
  return tile ? Math.max(0, Math.min(tile.start, tile.end - clientWidth)) : 0;
}
