const formatDayLabel = localFormat({ weekday: 'short', month: 'short', day: 'numeric', year: 'numeric' });
const formatShortDate = localFormat({ month: 'short', day: '2-digit', year: 'numeric' });
const formatDay = localFormat({ month: 'short', day: 'numeric' });
const formatClock = localFormat({ timeStyle: 'short' });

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
  return formatDayLabel(time);
}

/** "Mar 05, 2026"; empty for what is no time. */
export function getShortDate(time: number): string {
  return formatShortDate(time);
}

/** "9:05 AM"; empty for what is no time. */
export function getClockTime(time: number): string {
  return formatClock(time).replace(/\s/, ' ');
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
  const year = new Date(time).getFullYear();
  if (Number.isNaN(year)) return '';
  return year === new Date().getFullYear() ? formatDay(time) : `${formatDay(time)} ${year}`;
}

/** A formatter keeps the zone it was made in, and the computer may travel: so this one is given the local clock's reading as UTC. */
function localFormat(options: Intl.DateTimeFormatOptions): (time: number) => string {
  const formatter = new Intl.DateTimeFormat('en-US', { ...options, timeZone: 'UTC' });
  return (time) => {
    const moment = new Date(time);
    const reading = new Date(moment.getTime() - moment.getTimezoneOffset() * 60_000);
    return Number.isNaN(reading.getTime()) ? '' : formatter.format(reading);
  };
}
