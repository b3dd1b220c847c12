const VIDEO_ID = /^[\w-]{11}$/;
const VIDEO_ID_IN_TEXT = /(?:youtu\.be\/|v=|\/embed\/|\/shorts\/|\/live\/)([\w-]{11})/i;

export function extractYoutubeVideoId(text: unknown): string | null {
  if (typeof text !== 'string' || !text.trim()) return null;
  const address = /^https?:\/\//i.test(text.trim()) ? text.trim() : `https://${text.trim()}`;
  if (!URL.canParse(address)) return VIDEO_ID_IN_TEXT.exec(address)?.[1] ?? null;
  const candidate = videoIdCandidate(new URL(address))?.trim() ?? '';
  return VIDEO_ID.test(candidate) ? candidate : null;
}

export function isYoutubeVideoUrl(text: unknown): boolean {
  return extractYoutubeVideoId(text) !== null;
}

function videoIdCandidate({ hostname, pathname, searchParams }: URL): string | null | undefined {
  if (/(^|\.)youtu\.be$/.test(hostname)) return pathname.split('/').find(Boolean);
  if (!/youtube(-nocookie)?\.com/.test(hostname)) return null;
  return /^\/(?:embed|shorts|live)\/([^/]+)/.exec(pathname)?.[1] ?? searchParams.get('v');
}
