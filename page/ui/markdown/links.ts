/** \p{Bidi_Control}: they turn the direction of writing. What is copied from Hebrew or Arabic may have them at its ends. */
const TURNING_SIGNS = String.raw`\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069`;
/** People write them around an address and never in it, save for brackets in pairs, as in "wiki/Rose_(town)". */
const AROUND = String.raw`\s<>"\x60()“”„«»…、。，；！？（）「」${TURNING_SIGNS}`;
const PAIR = String.raw`\([^${AROUND}]*\)`;
/** A web address in running text, up to the punctuation that may follow it. */
export const WEB_ADDRESS = new RegExp(
  String.raw`\b(?:https?:\/\/|www\.)(?:[^${AROUND}]|${PAIR})*(?:[^${AROUND}'‘’.,:;!?\]*~]|${PAIR})`,
  'i',
);

const EMAIL = /^[^\s@/]+@[^\s@/]+\.[^\s@/]+$/;
const HOST_FIRST = /^[\p{L}\d-]+(?:\.[\p{L}\d-]+)+(?::\d+)?(?:[/?#]|$)/u;

/** Where a link's target leads: always to the web, "https://" when it names no scheme. Null for anything else. */
export function webAddressOf(target: string): string | null {
  const visible = withoutTurns(target);
  const address = HOST_FIRST.test(visible) ? `https://${visible}` : visible;
  return /^https?:\/\//i.test(address) && URL.canParse(address) ? address : null;
}

export function withoutTurns(text: string): string {
  return text.replace(/\p{Bidi_Control}/gu, '');
}

/** Empty when the text has none. */
export function getFirstLinkFromMsg(text: string): string {
  return WEB_ADDRESS.exec(text)?.[0] ?? '';
}

export function isEmail(text: string): boolean {
  return EMAIL.test(text);
}
