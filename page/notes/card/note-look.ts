/** How the fields of a note are shown, wherever that is. */
import { dueDateOf, type NoteDue, type NotePriority, NotePriorityEnum } from '@core/records';
import { getClockTime, getShortDate } from '@core/utils/dates';

/** Null for no priority. */
export function priorityChipOf(priority: NotePriority): { label: string; cssClass: string } | null {
  return priority === 'NONE' ? null : { label: NotePriorityEnum[priority], cssClass: `vm-chip--${priority.toLowerCase()}` };
}

/** "Mar 05, 2026" and "3:07 PM"; empty for what is not set. */
export function dueTextsOf(due: NoteDue): { date: string; time: string } {
  const moment = dueDateOf(due)?.getTime() ?? NaN;
  return { date: getShortDate(moment), time: due.timestamp ? getClockTime(moment) : '' };
}
