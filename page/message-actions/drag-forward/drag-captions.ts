/** The words and icons of a drag: on the dragged pill, and in the question after the drop. */
import {
  albumsOutline,
  arrowForwardOutline,
  attachOutline,
  chatbubbleOutline,
  downloadOutline,
  trashOutline,
} from 'ionicons/icons';
import { resolveMessagePreviewIcon } from '@core/messages/message-preview';
import { cutText } from '@core/messages/plain-text';
import type { RelayJson } from '@core/records';
import type { Caption, DragForwardHoverTarget } from './drag-records';

export const ACTIONS = {
  forward: { text: 'Forward', icon: arrowForwardOutline },
  attach: { text: 'Attach', icon: attachOutline },
  reply: { text: 'Reply', icon: chatbubbleOutline },
  delete: { text: 'Delete', icon: trashOutline },
  download: { text: 'Download', icon: downloadOutline },
} satisfies Record<string, Caption>;

const LONGEST_LABEL = 60;

/** What is dragged. `snippet` is that of the first message. */
export function captionOfMessages(messages: readonly RelayJson[], snippet: string | null): Caption {
  if (messages.length > 1) return { text: `${messages.length} messages selected`, icon: albumsOutline };
  return { text: cutText(snippet ?? 'Selected message', LONGEST_LABEL), icon: resolveMessagePreviewIcon(messages[0]) };
}

/** What letting go would do. */
export function labelOfTarget(target: Exclude<DragForwardHoverTarget, { mode: 'cancel' }>): string {
  if (target.mode === 'delete') return 'Delete message';
  const { name } = target;
  const verb = ACTIONS[target.mode].text;
  if (target.mode === 'forward') return `${verb} to ${name || 'chat'}`;
  if (target.senderName) return `${verb} to ${formatPossessiveName(target.senderName)} message${name && ` in ${name}`}`;
  if (!name) return `${verb} to message`;
  return target.mode === 'attach' ? `Attach to ${name}` : `Reply in ${name}`;
}

function formatPossessiveName(name: string): string {
  if (/['’]s$/i.test(name)) return name;
  return /['’]$/.test(name) ? `${name}s` : `${name}'s`;
}
