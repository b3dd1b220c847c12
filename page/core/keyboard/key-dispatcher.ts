import { ApplicationRef, DOCUMENT, DestroyRef, Injectable, inject } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { KeyboardFocus } from '@ui/keyboard-focus';
import { Overlays } from '@ui/overlays';
import { type Observable, fromEvent, map, share } from 'rxjs';
import { isCharacter, isInTextEntry } from './keys';

/** Who is asked for a key, in this order. */
export enum KeyRank {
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
export type KeyHandler = (event: KeyboardEvent) => boolean;

export interface PageClick {
  event: MouseEvent;
  isInside: boolean;
  /** In a dialog, a menu or another popover. */
  isInOverlay: boolean;
}

/**
 * The page's one key listener: a press goes to the first handler that takes it, so it does one thing.
 * A press whose default is prevented has been handled where it happened, and reaches nobody.
 */
@Injectable({ providedIn: 'root' })
export class KeyDispatcher {
  private readonly application = inject(ApplicationRef);
  private readonly document = inject(DOCUMENT);
  private readonly overlays = inject(Overlays);
  private readonly focus = inject(KeyboardFocus);
  private readonly clicks$ = fromEvent<MouseEvent>(this.document, 'click').pipe(share());
  private listeners: readonly { rank: KeyRank; handler: KeyHandler }[] = [];

  constructor() {
    fromEvent<KeyboardEvent>(window, 'keydown', { capture: true })
      .pipe(takeUntilDestroyed())
      .subscribe((event) => this.aim(event));
    fromEvent<KeyboardEvent>(this.document, 'keydown')
      .pipe(takeUntilDestroyed())
      .subscribe((event) => this.dispatch(event));
  }

  /**
   * Offers keys to a handler until its owner is destroyed or the returned function is called.
   * Within a rank the latest is asked first. Outside an injection context, pass the owner.
   */
  register(rank: KeyRank, handler: KeyHandler, owner = inject(DestroyRef)): () => void {
    const listener = { rank, handler };
    const remove = () => void (this.listeners = this.listeners.filter((other) => other !== listener));
    const forgetOwner = owner.onDestroy(remove);
    this.listeners = [listener, ...this.listeners].sort((a, b) => a.rank - b.rank);
    return () => {
      forgetOwner();
      remove();
    };
  }

  /** Every click on the page, and whether it fell inside the element, even if it has removed its own target since. */
  clicksAround(element: Element): Observable<PageClick> {
    const isLayer = (target: EventTarget) => target instanceof Element && target.matches('.cdk-overlay-container');
    return this.clicks$.pipe(
      map((event) => {
        const path = event.composedPath();
        return { event, isInside: path.includes(element), isInOverlay: path.some(isLayer) };
      }),
    );
  }

  /**
   * A key is meant for what the last press has opened, even if it comes before that is drawn: the browser has aimed it at what
   * had the keyboard until then. What it writes goes where the keyboard is by the end.
   */
  private aim(event: KeyboardEvent): void {
    const target = this.document.activeElement;
    this.application.tick();
    const heir = this.document.activeElement;
    if (!heir || heir === target) return;
    event.stopImmediatePropagation();
    if (!heir.dispatchEvent(new KeyboardEvent(event.type, event))) event.preventDefault();
  }

  private dispatch(event: KeyboardEvent): void {
    if (event.defaultPrevented || event.isComposing || (isCharacter(event) && isInTextEntry(event))) return;
    const lowestRank = this.overlays.getTop() ? KeyRank.Overlay : KeyRank.Page;
    if (!this.listeners.some(({ rank, handler }) => rank <= lowestRank && handler(event))) return;
    event.preventDefault();
    this.focus.release();
  }
}
