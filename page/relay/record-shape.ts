import { environment } from '@core/environment';
import {
  contentOf,
  isJson,
  type MessageContent,
  type MessageQuote,
  quoteOf,
  type RelayJson,
  tryParse,
  withoutLocalFields,
} from '@core/records';

/** Characters of JSON text. Files travel beside their message, so no honest record comes near it. */
export const MAX_RECORD_LENGTH = 1_000_000;
/** Honest records have a few levels. What has thousands can't travel to a worker, and takes along what travels with it. */
const MAX_LEVELS = 20;
/** Order ids have room for 16 digits, and a sequence id needs room to go on counting. */
const MAX_ORDER_NUMBER = 1e15;
/** "_" parts the keys of the stores; the other signs mean something in a topic. Bare dots, half and control characters fit no address. */
const ID = /^(?!\.+$)[^_/+#\s\p{Surrogate}\p{Control}]{1,128}$/u;

type Check = (value: unknown) => boolean;
const isText: Check = (value) => typeof value === 'string';
const isTextList: Check = (value) => Array.isArray(value) && value.every(isText);
const isCount: Check = (value) => Number.isInteger(value) && (value as number) >= 0;
const isOrderNumber: Check = (value) => isCount(value) && (value as number) < MAX_ORDER_NUMBER;
const isOrderId: Check = (value) => typeof value === 'string' && /^\d{16}_\d{16}$/.test(value);
const isTime: Check = (value) => typeof value === 'number' && Math.abs(value) < MAX_ORDER_NUMBER;
/** Senders mix numbers and texts, but turning a record into either can throw. */
const isSimple: Check = (value) => typeof value !== 'object';
const isIdOrEmpty: Check = (value) => value === '' || isId(value);
const isMentions: Check = (value) =>
  isJson(value) && Object.values(value).every((user) => isJson(user) && (user['name'] == null || isText(user['name'])));

const each = (check: Check, ...keys: string[]) => keys.map((key) => [key, check] as const);

/** A field may be left out or null; when it is there, it is what those who read it take it for. */
const RECORD_FIELDS = [
  ...each(isIdOrEmpty, 'from', 'fromLinkId', 'groupId', 'threadId', 'messageThreadId'),
  ...each(isText, 'msg', 'senderName', 'senderAvatar', 'threadTitle', 'threadAvatar', 'rootThreadTitle', 'headerText', 'layout'),
  ...each(isText, 'attachmentKey', 'attachmentIV', 'quoteThumbUrl'),
  ...each(isTextList, 'receivers', 'target', 'contentUrls', 'thumbUrls', 'contentRemoteFileIds', 'thumbRemoteFileIds'),
  ...each(isCount, 'sequenceId'),
  ...each(isTime, 'modifyAt'),
];
/** Whatever is odd in these costs nobody the message itself. */
const ADDED_FIELDS = [...each(isMentions, 'mentionUsers'), ...each(isOrderId, 'orderId')];
const CONTENT_FIELDS = [
  ...each(isText, 'title', 'details', 'name', 'url', 'baseUrl', 'description', 'type', 'assignedTo'),
  ...each(isTextList, 'labels', 'followers'),
  ...each(isSimple, 'duration', 'size', 'height', 'width', 'aspectRatio', 'thumbHeight', 'thumbWidth', 'timestamp', 'allDay'),
];
const QUOTE_FIELDS = [
  ...each(isIdOrEmpty, 'sourceMessageId'),
  ...each(isSimple, 'sourceUserId', 'sourceUserLinkId', 'threadId', 'forwardedSourceMessageId'),
  ...each(isText, 'quoteType', 'sourceMessageText', 'sourceContentName', 'sourceContentType', 'sourceUserName', 'contentText'),
  ...each(isMentions, 'mentionUsers'),
];

export function isId(value: unknown): value is string {
  return typeof value === 'string' && ID.test(value);
}

/**
 * A record from outside, as JSON text or parsed, without what only this device may know of it and with its thread in
 * `threadId`. Nothing when it is not a message. `sequenceId` may still be missing.
 */
export function readRecord(input: unknown): RelayJson | undefined {
  if (typeof input === 'string' && input.length > MAX_RECORD_LENGTH) return undefined;
  const fields = tryParse(input).value;
  if (!isJson(fields) || !hasFewLevels(fields) || !fits(fields, RECORD_FIELDS)) return undefined;
  if (typeof input !== 'string' && JSON.stringify(fields).length > MAX_RECORD_LENGTH) return undefined;
  if (!isId(fields['messageId']) || !isText(fields['contentType']) || !isOrderNumber(fields['createAt'])) return undefined;

  const record = fitted(withoutLocalFields(fields as unknown as RelayJson), ADDED_FIELDS);
  const content = fitted(contentOf(record), CONTENT_FIELDS);
  const quote: MessageQuote = fitted(quoteOf(record), QUOTE_FIELDS);
  if (!hasFewLevels([content, quote])) return undefined;
  delete quote.sourceThumbURL;
  delete record.messageStatus;
  // The directory has the sender's picture. Of an unknown thread there is only this one, which must not lie at a stranger's.
  delete record.senderAvatar;
  if (!isStoredHere(record.threadAvatar)) delete record.threadAvatar;
  // Anybody can drive an honest sender's count up to the limit, so a message beyond it only loses its place.
  if (!isOrderNumber(record.sequenceId)) delete (record as Partial<RelayJson>).sequenceId;

  const threadId = record.messageThreadId || record.threadId;
  return {
    ...record,
    ...(threadId && { threadId }),
    from: record.from ?? '',
    msg: record.msg ?? '',
    modifyAt: record.modifyAt ?? record.createAt,
    contentJson: record.contentJson ? withPlainName(content) : '',
    quoteJson: record.quoteJson ? quote : '',
  };
}

/** Whoever keeps a picture learns when, and from where, somebody looks at it. */
function isStoredHere(address: string | undefined): boolean {
  return !!address && URL.canParse(address) && environment.otherOrigins.includes(new URL(address).origin);
}

/** Signs that turn the direction of writing could make "gpj.exe" read as "exe.jpg". */
function withPlainName(content: MessageContent): MessageContent {
  const name = content.name?.replace(/[\u200e\u200f\u202a-\u202e\u2066-\u2069]/g, '');
  return name === content.name ? content : { ...content, name };
}

function hasFewLevels(value: unknown, levels = MAX_LEVELS): boolean {
  if (typeof value !== 'object' || value === null) return true;
  return levels > 0 && Object.values(value).every((inner) => hasFewLevels(inner, levels - 1));
}

function fits(record: object, checks: (readonly [string, Check])[]): boolean {
  return checks.every(([key, check]) => {
    const value = (record as Record<string, unknown>)[key];
    return value == null || check(value);
  });
}

/** A copy in which a number is a text where that is asked for, and without what fits nobody. */
function fitted<Fields extends object>(record: Fields, checks: (readonly [string, Check])[]): Fields {
  const odd = checks.filter((check) => !fits(record, [check]));
  const mended = odd.map(([key, check]) => {
    const value = (record as Record<string, unknown>)[key];
    const text = isSimple(value) ? String(value) : undefined;
    return [key, check(text) ? text : undefined] as const;
  });
  return { ...record, ...Object.fromEntries(mended) };
}
