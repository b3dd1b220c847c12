import { type ChatColumn, type ContentName, SIDE_PANELS, isColumnVisible, shows } from './chat-column';

/** The page is twelve units wide. Sizes are real numbers of units. */
export const TOTAL_COLUMN_SIZE = 12;
export const ABSOLUTE_MAX_CONVERSATION_LIMIT = 6;
/** Below this width the page shows the sidebar or a column, never both. */
const NARROW_WINDOW_PX = 600;
/** From this width on a side panel has room beside its conversation. */
export const WIDE_WINDOW_PX = 1200;

const THIRD_COLUMN_SIZE = 3.5;
const MAX_CONVERSATION_LIST_WIDTH_PX = 420;
/** The window widths from which a second, third … column fits. */
const COLUMN_BREAKPOINTS_PX = [1100, 1500, 2000, 2500, 3000];

export function columnLimitAt(width: number, maxColumns: number): number {
  return Math.min(maxColumns, 1 + COLUMN_BREAKPOINTS_PX.filter((from) => width >= from).length);
}

export function sidebarSizeAt(width: number, maxColumns: number, hasColumns: boolean): number {
  if (width < NARROW_WINDOW_PX) return hasColumns ? 0 : TOTAL_COLUMN_SIZE;
  if (width < 800) return 6;
  if (width < 900) return 5;
  if (width < WIDE_WINDOW_PX) return 4;
  return TOTAL_COLUMN_SIZE * Math.min(1 / (columnLimitAt(width, maxColumns) + 1), MAX_CONVERSATION_LIST_WIDTH_PX / width);
}

/** Split view: equal shares, or everything for the focused column. */
export function splitSize(
  column: ChatColumn,
  all: readonly ChatColumn[],
  area: number,
  limit: number,
  focused?: ChatColumn,
): number {
  if (focused && isColumnVisible(focused)) return column.id === focused.id ? area : 0;
  const count = all.filter(isColumnVisible).length || all.length;
  return area / Math.max(1, Math.min(count, limit));
}

/** Default layout: a side panel stands beside its conversation, or in its place. */
export function singleSize(column: ChatColumn, name: ContentName, area: number): number {
  if (!shows(column, 'conversationInfo') || !shows(column, ...SIDE_PANELS)) return area;
  return name === 'conversationInfo' ? area - THIRD_COLUMN_SIZE : THIRD_COLUMN_SIZE;
}
