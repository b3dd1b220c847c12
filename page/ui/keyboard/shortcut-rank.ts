/** Who is asked for a key, in this order. */
export enum ShortcutRank {
  /** Dialogs, popovers, pickers and button lists. While a dialog or popover is open, nobody below is asked. */
  Overlay,
  DragSelection,
  /** It lies over everything that follows. */
  FloatingThread,
  FocusMode,
  /** The conversation list or a side window, while it holds the keyboard. */
  List,
  SidePanel,
  Column,
  Page,
}
