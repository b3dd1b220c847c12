import { formatDate } from '@angular/common';

const LOCALE = 'en-US';

export function lastSeenLabel(time: number, now = new Date()): string {
  return `last seen ${dayOf(new Date(time), now)} at ${formatDate(time, 'h:mm a', LOCALE)}`;
}

/** Days have names only within the running month. */
function dayOf(date: Date, now: Date): string {
  const isThisMonth = date.getFullYear() === now.getFullYear() && date.getMonth() === now.getMonth();
  const daysAgo = isThisMonth ? now.getDate() - date.getDate() : -1;
  if (daysAgo === 0) return 'today';
  if (daysAgo === 1) return 'yesterday';
  return formatDate(date, daysAgo > 1 && daysAgo < 7 ? 'EEEE' : 'dd/MM/yyyy', LOCALE);
}
