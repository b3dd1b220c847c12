/** Both times fall on one day of the local calendar. */
export function isSameDateAs(a: number | Date, b: number | Date): boolean {
  return new Date(a).setHours(0, 0, 0, 0) === new Date(b).setHours(0, 0, 0, 0);
}

export function isToday(time: number | undefined): boolean {
  return !!time && isSameDateAs(time, Date.now());
}

export function isYesterday(time: number | undefined): boolean {
  const yesterday = new Date();
  yesterday.setDate(yesterday.getDate() - 1);
  return !!time && isSameDateAs(time, yesterday);
}

/** The label of the time's day: "Today", "Yesterday", "Thu, Mar 5, 2026". */
export function getWeekDateFromEpochTime(time: number): string {
  if (isToday(time)) return 'Today';
  if (isYesterday(time)) return 'Yesterday';
  const date = dayOf(time);
  return date ? `${date.weekday}, ${date.month} ${Number(date.day)}, ${date.year}` : '';
}

/** "Mar 05, 2026"; empty for what is no time. */
export function getShortDate(time: number): string {
  const date = dayOf(time);
  return date ? `${date.month} ${date.day}, ${date.year}` : '';
}

/** "9:05 AM"; empty for what is no time. */
export function getClockTime(time: number): string {
  const date = new Date(time);
  const hours = date.getHours();
  const minutes = String(date.getMinutes()).padStart(2, '0');
  return Number.isNaN(hours) ? '' : `${hours % 12 || 12}:${minutes} ${hours < 12 ? 'AM' : 'PM'}`;
}

/** "04:07", from an hour on "01:04:07"; empty for what is no duration. */
export function getDurationFromSeconds(duration: unknown): string {
  const seconds = typeof duration === 'number' || typeof duration === 'string' ? Number(duration) : NaN;
  const instant = new Date(seconds * 1000);
  if (seconds < 0 || Number.isNaN(instant.getTime())) return '';
  return instant.toISOString().slice(seconds < 3600 ? -10 : -13, -5);
}

/** The back end writes its times without a zone and means UTC. */
export function getEpochTimeFromGMT(time: string): number {
  return Date.parse(/(Z|[+-]\d\d:\d\d)$/.test(time) ? time : `${time.replace(' ', 'T')}Z`);
}

/** "9:05 AM" today, then "Yesterday", "Mar 5", and in another year "Dec 31 2023". */
export function customDate(time: number): string {
  if (isToday(time)) return getClockTime(time);
  if (isYesterday(time)) return 'Yesterday';
  const date = dayOf(time);
  if (!date) return '';
  const isThisYear = date.year === dayOf(Date.now())?.year;
  return `${date.month} ${Number(date.day)}${isThisYear ? '' : ` ${date.year}`}`;
}

/**
 * The language itself names days and months in English, by the computer's present zone. `Intl` would take 20 ms of each start to
 * get ready. Nothing for what is no time.
 */
function dayOf(time: number): { weekday: string; month: string; day: string; year: string } | undefined {
  const [weekday, month, day, year] = new Date(time).toDateString().split(' ');
  return year ? { weekday, month, day, year } : undefined;
}
