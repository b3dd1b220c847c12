import type { MentionUsers } from './message';

/** An id holds no "[", so a text of nothing but openings is passed over in one go. */
const MENTION = /@\[([^[\]\s]{1,128})\]/g;
/** A name is written out at each of its mentions, so a long one would blow a small message up. */
const LONGEST_NAME = 100;
const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/;

/** The ids of everybody mentioned, each once. */
export function mentionedIds(text: string): string[] {
  return [...new Set(Array.from(text.matchAll(MENTION), ([, id]) => id))];
}

/** Writes "@" and the name for each mention; one whose name is unknown stays as it is. */
export function withMentionNames(text: string, nameOf: (id: string) => string | undefined): string {
  // Once for all names.
  const rightToLeft = RIGHT_TO_LEFT.exec(text)?.[0] ?? '';
  return text.replace(MENTION, (mention, id: string) => {
    const name = nameOf(id);
    return name ? isolated(`@${name}`, rightToLeft) : mention;
  });
}

/**
 * A name within a text of somebody else. Where anything is written from right to left, it stands between invisible marks: else the
 * line would take its direction from the name, and signs beside this would change their side.
 */
export function isolated(name: string, text: string): string {
  return RIGHT_TO_LEFT.test(name + text) ? `\u2068${name}\u2069` : name;
}

/** The name that the sender gave for a mention. */
export function sentMentionName(mentionUsers: MentionUsers | null | undefined, id: string): string | undefined {
  const name = mentionUsers && Object.hasOwn(mentionUsers, id) ? mentionUsers[id]?.name : undefined;
  return typeof name === 'string' ? name.slice(0, LONGEST_NAME) : undefined;
}
