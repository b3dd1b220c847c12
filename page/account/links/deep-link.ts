export type DeepLink = { shareId: string } | { grantToken: string };

/** An invitation goes before a sign-in when a link holds both. */
export function parseDeepLink(link: string): DeepLink | undefined {
  const shareId = /share_url_id=([\w-]+)/.exec(link)?.[1];
  if (shareId) return { shareId };
  const grantToken = /token=([\w.-]+)/.exec(link)?.[1];
  return grantToken ? { grantToken } : undefined;
}
