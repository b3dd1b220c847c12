/** How many people one request adds or looks up. */
const MAX_CHUNK = 20;

/** Without repeats, each item at its first place. */
export function getUniqueItems<Item>(list: Iterable<Item>): Item[] {
  return [...new Set(list)];
}

export function getParticipantsChunksList<Item>(list: readonly Item[], size = MAX_CHUNK): Item[][] {
  return Array.from({ length: Math.ceil(list.length / size) }, (_, index) => list.slice(index * size, (index + 1) * size));
}
