import type { DestroyRef } from '@angular/core';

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

/** Answers whether it took the key. */
export type ShortcutHandler = (event: KeyboardEvent) => boolean;

/** Whoever has a use for keys that write nothing. */
export class Shortcuts {
  private readonly handlers: Set<ShortcutHandler>[] = [];

  add(rank: ShortcutRank, handler: ShortcutHandler, owner: DestroyRef): void {
    const handlers = (this.handlers[rank] ??= new Set());
    handlers.add(handler);
    owner.onDestroy(() => handlers.delete(handler));
  }

  /** Asks down to the given rank, and of each the latest handler first, until one takes the key. Tells whether one did. */
  offer(event: KeyboardEvent, lowest = ShortcutRank.Page): boolean {
    const asked = this.handlers.slice(0, lowest + 1);
    return asked.some((handlers) => [...handlers].reverse().some((handler) => handler(event)));
  }
}
