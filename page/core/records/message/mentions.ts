const MENTION = /@\[([^\]\s]+)\]/g;

/** The ids of everybody mentioned, each once. */
export function mentionedIds(text: string): string[] {
  return [...new Set(Array.from(text.matchAll(MENTION), ([, id]) => id))];
}

/** Writes "@" and the name for each mention; one whose name is unknown stays as it is. */
export function withMentionNames(text: string, nameOf: (id: string) => string | undefined): string {
  return text.replace(MENTION, (mention, id: string) => {
    const name = nameOf(id);
    return name ? `@${name}` : mention;
  });
}
