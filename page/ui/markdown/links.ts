/** A web address in running text, up to the punctuation that may follow it. */
export const WEB_ADDRESS = /\b(?:https?:\/\/|www\.)[^\s<>"`]*[^\s<>"`'.,:;!?)\]*~]/i;

const EMAIL = /^[^\s@/]+@[^\s@/]+\.[^\s@/]+$/;
/** A colon before digits is a host's port. */
const SCHEME = /^[a-z][a-z\d+.-]*:(?!\d)/i;

/** Where a link's target leads: always to the web, "https://" when it names no scheme. Null for anything else. */
export function webAddressOf(target: string): string | null {
  const isWeb = /^https?:\/\//i.test(target);
  if (!isWeb && SCHEME.test(target)) return null;
  const address = isWeb ? target : `https://${target.replace(/^\/\//, '')}`;
  return URL.canParse(address) ? address : null;
}

/** Empty when the text has none. */
export function getFirstLinkFromMsg(text: string): string {
  return WEB_ADDRESS.exec(text)?.[0] ?? '';
}

export function isEmail(text: string): boolean {
  return EMAIL.test(text);
}
