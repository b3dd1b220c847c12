const PRIVATE_NETWORK = String.raw`(?:(?:10|127)(?:\.\d{1,3}){3}|(?:169\.254|192\.168|172\.(?:1[6-9]|2\d|3[01]))(?:\.\d{1,3}){2})`;
const IPV4 = String.raw`(?:[1-9]\d?|1\d\d|2[01]\d|22[0-3])(?:\.(?:1?\d{1,2}|2[0-4]\d|25[0-5])){2}\.(?:[1-9]\d?|1\d\d|2[0-4]\d|25[0-4])`;
const LETTER = 'a-z\\u00a1-\\uffff';
const DOMAIN = String.raw`(?:(?:[${LETTER}\d][${LETTER}\d_-]{0,62})?[${LETTER}\d]\.)+[${LETTER}]{2,}\.?`;

/**
 * A whole web address whose host is a dotted name or a public IPv4 address. Blanks are ruled out first: one near the end
 * would send the search back to try every "@".
 */
export const urlRegex = new RegExp(
  String.raw`^(?!\S*\s)(?:(?:https?|ftp):)?//(?:\S+@)?(?:(?!${PRIVATE_NETWORK})${IPV4}|${DOMAIN})(?::\d{2,5})?(?:[/?#]\S*)?$`,
  'i',
);

/** What is left out of a name before it is sorted: invisible and unassigned characters, and all beyond U+FFFF. */
export const removeControlCharactersRegex = /(?!\u180e)\p{C}|[\u{10000}-\u{10ffff}]/gu;

export function isValidUrl(text: string): boolean {
  return urlRegex.test(text);
}

export function isPhoneNumber(text: string | null | undefined): boolean {
  return /^\+?\d+$/.test(text ?? '');
}

/** Hides the middle of a stranger's number, or of each of several. */
export function maskPhone(phones: string): string {
  const mask = (phone: string) => phone && `${phone.slice(0, phone.startsWith('+') ? 4 : 3)} *** ** ** ${phone.slice(-3)}`;
  return phones.split(', ').map(mask).join(', ');
}

/** To Windows, each of these is a device, whatever follows the dot. */
const DEVICE_NAME = /^(con|prn|aux|nul|com\d|lpt\d)(?=\.|$)/i;

/** A name that every file system takes. Signs that turn the direction of writing go: with one, "fdp.exe" would read "exe.pdf". */
export function makeFilenameCompatible(name: string): string {
  const cleaned = name
    .replace(/\p{Bidi_Control}/gu, '')
    .replace(/(?<![.\s])[.\s]+$/, '')
    .replace(/[/\\:*?"<>|]|[^ -\uffff]/g, '_')
    .replace(DEVICE_NAME, '$&_');
  return cleaned || 'download';
}
