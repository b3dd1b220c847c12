export enum ColumnChangeEvent {
  /** The layout was switched. */
  Mode,
  /** A conversation was put into a column. */
  Push,
  /** A column was closed or taken over. */
  Pop,
}

export interface ColumnChange {
  type: ColumnChangeEvent;
  /** Of the column concerned, where there is one. */
  key?: string;
}
