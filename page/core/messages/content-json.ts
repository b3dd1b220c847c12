/** Reading a message's fields for display. */
import { MessageContentType } from '../records';

const CONTENT_TYPES = new Map(Object.values(MessageContentType).map((type) => [type.toLowerCase(), type]));
/** By their structure: the browser needs 20 ms to read in `\p{RGI_Emoji}`, for which the first message would wait. */
const EMOJI = String.raw`(?:\p{Emoji_Presentation}\uFE0F?|\p{Emoji}(?:\uFE0F\u20E3?|\p{Emoji_Modifier}))`;
const SINGLE_EMOJI = new RegExp(String.raw`^(?:\p{RI}{2}|${EMOJI}(?:\u200D${EMOJI})*[\u{E0020}-\u{E007F}]*)$`, 'u');
const SIZE_UNITS = ['B', 'KB', 'MB', 'GB', 'TB'];

/** The first text among the values that says anything, trimmed. */
export function firstText(...values: unknown[]): string {
  return values.map((value) => (typeof value === 'string' ? value.trim() : '')).find(Boolean) ?? '';
}

/** "Text" when none is given, null for a kind that this version doesn't know. */
export function normalizeContentType(value: string | null | undefined): MessageContentType | null {
  const name = value?.trim().toLowerCase();
  return name ? (CONTENT_TYPES.get(name) ?? null) : MessageContentType.text;
}

export function isSingleEmoji(text: string): boolean {
  return SINGLE_EMOJI.test(text.trim());
}

/** "18.4 MB"; empty for what is no size. */
export function formatBytes(value: number | string | undefined): string {
  const bytes = Number(value);
  if (!Number.isFinite(bytes) || bytes < 1) return '';
  const power = Math.min(Math.floor(Math.log2(bytes) / 10), SIZE_UNITS.length - 1);
  return `${Number((bytes / 1024 ** power).toFixed(1))} ${SIZE_UNITS[power]}`;
}
