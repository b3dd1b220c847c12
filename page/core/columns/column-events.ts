export enum ColumnChangeEvent {
  /** The layout was switched; the data is true for the split view. */
  Mode = 0,
  /** Columns, their contents or their sizes have changed. */
  Update = 1,
  /** A conversation was put into a column. */
  Push = 2,
  /** A conversation's column was closed or taken over. */
  Pop = 3,
  /** The account was signed out. */
  Destroy = 4,
  WindowResize = 5,
  /** The name of a group has changed. */
  GroupInfoChange = 8,
  ColumnEnabled = 9,
  ColumnDisabled = 10,
}

export interface ColumnChange {
  type: ColumnChangeEvent;
  /** The key of the column concerned, where there is one. */
  data?: string | boolean;
}
