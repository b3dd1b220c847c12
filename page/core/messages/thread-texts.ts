/** How threads are named in lists, as plain text. */
import type { People } from '../conversations/conversation-preview';
import { environment } from '../environment';
import { contentOf, type ConversationLastMessage, type ThreadRecord } from '../records';
import { firstText } from './content-json';
import { messageKindOf, messageNameOf } from './message-kinds';
import { getCleanUpMarkdownText, withMentionNames } from './plain-text';

type Message = ConversationLastMessage;

const LONGEST_TITLE = 120;
const CUT_MARK = '...';

export function allThreadsTitle(): string {
  return environment.featureFlags.hideNoteEntry ? 'All Threads' : 'All Threads & Notes';
}

/** Without its root, a thread goes by what its replies say of it. */
export function threadTitleOf({ threadInfo: root, threadTitle }: ThreadRecord, people: People): string {
  const ofRoot = root && (resolveThreadPreview(root, people) || resolveThreadTypeFallbackLabel(root));
  return ofRoot || truncateThreadPreview(threadTitle ?? '') || 'Thread';
}

/** The first of a root's titles and texts that says anything. What has a title of its own has a plain one. */
export function resolveThreadPreview(root: Message, people: People): string {
  const { title, name, details, description, baseUrl, url } = contentOf(root);
  const candidates = [root.rootThreadTitle, root.root_thread_title, name, root.msg, details, description, baseUrl, url];
  return truncateThreadPreview(firstText(title) || plainLineOf(firstText(...candidates), root, people));
}

/** Stands for a message without text: "📷 Photo". Empty for a text message. */
export function resolveThreadTypeFallbackLabel(message: Message): string {
  return `${messageKindOf(message).emoji ?? ''} ${messageNameOf(message)}`.trim();
}

/** A text of the message on one line, without its Markdown and with the names of those it mentions. */
export function plainLineOf(text: string | undefined, { mentionUsers }: Message, people: People): string {
  return withMentionNames(getCleanUpMarkdownText(text), (id) => people.getMentionName(id, mentionUsers));
}

function truncateThreadPreview(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim();
  return line.length > LONGEST_TITLE ? line.slice(0, LONGEST_TITLE - CUT_MARK.length) + CUT_MARK : line;
}
