import { contentOf, quoteOf, type RelayJson } from '../records';
import type { UserState } from '../state/user-state';
import { firstText } from './content-json';
import { getCleanUpMarkdownText, stripHtmlTags, withMentionNames } from './plain-text';

const LONGEST_SNIPPET = 120;
const MARKUP = /<[a-z].*>/i;

/** What a message says, as one short line of plain text with names for its mentions. Null when it has no words. */
export function getDragForwardPreviewSnippet(message: RelayJson, users: Pick<UserState, 'getMentionName'>): string | null {
  const { title, text, description, caption } = contentOf(message) as Record<string, unknown>;
  const mentionUsers = { ...quoteOf(message).mentionUsers, ...message.mentionUsers };
  for (const candidate of [message.msg, message.rootThreadTitle, title, text, description, caption]) {
    const line = getCleanUpMarkdownText(firstText(candidate));
    const named = withMentionNames(MARKUP.test(line) ? stripHtmlTags(line) : line, (id) =>
      users.getMentionName(id, mentionUsers),
    );
    const snippet = named.replace(/\s+/g, ' ').trim();
    if (snippet) return snippet.length > LONGEST_SNIPPET ? `${snippet.slice(0, LONGEST_SNIPPET - 3)}...` : snippet;
  }
  return null;
}
