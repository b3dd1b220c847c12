/** A message as one icon and a few words, for places that stand for it. */
import { chatbubbleOutline } from 'ionicons/icons';
import type { RelayJson } from '../records';
import { firstText } from './content-json';
import { messageIconOf, messageKindOf, messageTitleOf } from './message-kinds';
import { getCleanUpMarkdownText } from './plain-text';

export function resolveMessagePreviewIcon(message: RelayJson): string {
  return messageIconOf(message) ?? chatbubbleOutline;
}

/** Plain text, never empty. What a file is comes before what was written about it. */
export function resolveMessagePreviewLabel(message: RelayJson, words = plainWordsOf(message)): string {
  const { name, files } = messageKindOf(message);
  return firstText(messageTitleOf(message), files && name, words, name, 'Message');
}

/** Mentions stay as they are written. */
function plainWordsOf({ msg }: RelayJson): string {
  return getCleanUpMarkdownText(msg);
}
