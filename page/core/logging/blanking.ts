import { tryParse } from '../records';

/** Blanked always. */
// prettier-ignore
const CREDENTIAL_FIELDS = [
  'access_token', 'refresh_token', 'accessToken', 'refreshToken', 'grant_token', 'verify_token', 'mqtt_password',
  'mqttPassword', 'acknowledgementToken', 'attachmentKey', 'web_password', 'privKey',
];

/** What people wrote, and addresses that open their files. */
// prettier-ignore
const SECURE_FIELDS = [
  'msg', 'filteredMsg', 'lastMessage', 'threadLastMessage', 'sourceMessageText', 'contentText', 'title', 'details',
  'threadTitle', 'rootThreadTitle', 'url', 'contentUrls', 'thumbUrls', 'quoteThumbUrl',
];

const DEEPEST = 10;

/** A plain copy of a value for the log: secrets blanked, also inside JSON texts; circles and great depth cut off. */
export function blanked(value: unknown, hideSecureData: boolean): unknown {
  const isBlanked = (record: object, key: string) =>
    CREDENTIAL_FIELDS.includes(key) ||
    (hideSecureData && (SECURE_FIELDS.includes(key) || (key === 'name' && 'type' in record && record.type === 'thread')));

  const copy = (item: unknown, parents: object[]): unknown => {
    if (typeof item === 'string') {
      const parsed = /^\s*[{[]/.test(item) && tryParse(item);
      return parsed && parsed.isValid ? JSON.stringify(copy(parsed.value, parents)) : item;
    }
    if (typeof item === 'bigint') return String(item);
    if (typeof item !== 'object' || item === null || item instanceof Date) return item;
    if (parents.includes(item) || parents.length >= DEEPEST) return '…';
    if (item instanceof Node || item instanceof ArrayBuffer || ArrayBuffer.isView(item)) return `[${item.constructor.name}]`;

    const path = [...parents, item];
    if (Array.isArray(item)) return item.map((entry) => copy(entry, path));
    const fields = Object.entries(loggable(item));
    return Object.fromEntries(fields.map(([key, field]) => [key, field && isBlanked(item, key) ? '' : copy(field, path)]));
  };
  return copy(value, []);
}

/** An error's own fields are not enumerable. A failed request's message repeats its address, which may be signed. */
function loggable(record: object): object {
  const { name, message, stack, status, url } = record as Partial<Error> & { status?: unknown; url?: string };
  if (name === 'HttpErrorResponse') return { name, status, path: url?.split('?')[0].replace(/(-group|-info)\/[^/]+$/, '$1') };
  return record instanceof Error || record instanceof DOMException ? { name, message, status, stack } : record;
}
