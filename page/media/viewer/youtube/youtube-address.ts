const EMBED_ORIGIN = 'https://www.youtube-nocookie.com';
const PLAYER_PAGE = '/assets/youtube-embed/index.html';
const YOUTUBE_ORIGIN = /^https:\/\/([\w-]+\.)*youtube(-nocookie)?\.com$/i;

export interface PlayerAddress {
  href: string;
  /** The frame shows the program's own player page, with YouTube's player inside. */
  isPlayerPage: boolean;
}

/** Where the page runs. */
export interface PlayerSetting {
  isInShell: boolean;
  pageAddress: string;
  appBaseUrl: string;
}

/** YouTube plays only for a page with a web address, so the desktop program borrows one from the web application. */
export function buildYoutubeEmbedUrl(videoId: string, { isInShell, pageAddress, appBaseUrl }: PlayerSetting): PlayerAddress {
  const start = { autoplay: '1', playsinline: '1' };
  if (isInShell && isWebAddress(appBaseUrl)) {
    return { href: new URL(`${PLAYER_PAGE}?${new URLSearchParams({ videoId, ...start })}`, appBaseUrl).href, isPlayerPage: true };
  }
  const scripting = isWebAddress(pageAddress) && {
    enablejsapi: '1',
    origin: new URL(pageAddress).origin,
    widget_referrer: pageAddress,
  };
  const query = new URLSearchParams({ rel: '0', ...start, ...scripting });
  return { href: `${EMBED_ORIGIN}/embed/${videoId}?${query}`, isPlayerPage: false };
}

export function isPlayerOrigin(origin: string, { href, isPlayerPage }: PlayerAddress): boolean {
  return isPlayerPage ? origin === new URL(href).origin : YOUTUBE_ORIGIN.test(origin);
}

function isWebAddress(address: string): boolean {
  return /^https?:\/\//i.test(address);
}
