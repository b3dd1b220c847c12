const HIGHEST_SHOWN = 99;

/** What a badge says for a count; empty for none. */
export function badgeText(count: number): string {
  if (count > HIGHEST_SHOWN) return `${HIGHEST_SHOWN}+`;
  return count > 0 ? `${count}` : '';
}
