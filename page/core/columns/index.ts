export {
  type ChatColumn,
  type ColumnOpenRequest,
  ColumnType,
  type ContentName,
  type GroupInfoRequest,
  SpecialColumnId,
  dockedThreadColumnId,
  shows,
} from './chat-column';
export { ChatLayout } from './chat-layout';
export { ChatThreadInfoList } from './chat-thread-info-list';
export { arrowShortcutLabel, closeShortcutLabel, isArrowShortcut, isCloseShortcut } from './column-shortcuts';
export { ColumnChangeEvent } from './column-events';
export { TOTAL_COLUMN_SIZE } from './column-geometry';
