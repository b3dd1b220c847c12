import { DOCUMENT, DestroyRef, Injectable, inject } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { KeyboardFocus } from '@ui/keyboard-focus';
import { Overlays } from '@ui/overlays';
import { fromEvent } from 'rxjs';
import { TEXT_ENTRY, isCharacter, isShortcut } from './keys';

const WRITABLE = `:is(${TEXT_ENTRY}):not([type="range"])`;

const EDITING = /^(Enter|Backspace|Delete|Home|End)$/;

/** A part of the page that can use the keyboard. */
export interface KeyboardHeir {
  readonly place: Element;
  /** It is in use, and the keyboard may be there. */
  isOpen: () => boolean;
  take: () => void;
}

/**
 * Decides who gets a keyboard that nobody has. Its holder may have been moved, hidden or removed, or a click has fallen beside
 * everything: then it stays with nobody, so that text can be selected and arrow keys can start there, until the next letter.
 */
@Injectable({ providedIn: 'root' })
export class KeyboardHeirs {
  private readonly document = inject(DOCUMENT);
  private readonly focus = inject(KeyboardFocus);
  private readonly overlays = inject(Overlays);
  private heirs: readonly KeyboardHeir[] = [];
  /** The last that got the keyboard on purpose. */
  private holder?: HTMLElement;
  /** What the holder lay in, which outlasts its removal. */
  private surroundings: readonly EventTarget[] = [];
  /** The person is taking the keyboard from its holder, so that it is not lost. */
  private leaving: 'by press' | 'by Tab' | null = null;
  /** No key has led anywhere since the mouse was pressed. */
  private isByMouse = false;

  constructor() {
    const listen = <Type extends keyof DocumentEventMap>(type: Type, follow: (event: DocumentEventMap[Type]) => void) =>
      fromEvent<DocumentEventMap[Type]>(this.document, type, { capture: true }).pipe(takeUntilDestroyed()).subscribe(follow);
    listen('pointerdown', () => {
      this.leaving = 'by press';
      this.isByMouse = true;
    });
    for (const type of ['pointerup', 'pointercancel', 'keyup'] as const) listen(type, () => this.endPress());
    listen('keydown', (event) => {
      if (event.key === 'Tab') this.leaving = 'by Tab';
      if (isCharacter(event) || isShortcut(event, 'v')) this.writeOn(event);
      else if (this.isByMouse && EDITING.test(event.key) && event.target === this.document.body) this.handOver(event);
      else if (/^(Tab|Arrow)/.test(event.key)) this.isByMouse = false;
    });
    listen('click', (event) => this.comeTo(event));
    listen('focusin', (event) => this.follow(event));
    listen('focusout', ({ relatedTarget }) => {
      if (!relatedTarget) this.handOnSoon();
    });
  }

  register(heir: KeyboardHeir, owner = inject(DestroyRef)): void {
    this.heirs = [...this.heirs, heir];
    owner.onDestroy(() => (this.heirs = this.heirs.filter((other) => other !== heir)));
  }

  /** The heir's place has come into use. What keys or a selection have reached there already stays as it is. */
  enter(heir: KeyboardHeir): void {
    const { place } = heir;
    const selection = this.document.getSelection();
    const isSelecting = !selection?.isCollapsed && place.contains(selection?.anchorNode ?? null);
    const isAtWork = isSelecting || place.querySelector(':focus-visible')?.checkVisibility();
    if (this.focus.mayMove() && heir.isOpen() && place.isConnected && this.isWithinReach(place) && !isAtWork) heir.take();
  }

  /** Takes the keyboard from its holder for whoever is next, who has it at once. */
  passOn(): void {
    this.holder?.blur();
    this.holder = undefined;
    this.handOn();
  }

  /** Takes the keyboard from its holder for nobody. */
  letGo(): void {
    this.leaving = 'by press';
    this.holder?.blur();
    this.leaving = null;
  }

  /** A link has the keyboard while it is pressed, since no drag begins while the focus moves, and keeps it with a selection. */
  private endPress(): void {
    this.leaving = null;
    const { activeElement } = this.document;
    if (activeElement?.matches('a') && !activeElement.contains(this.document.getSelection()!.anchorNode)) this.handOn();
  }

  /** Words that follow on a click don't choose in what it has opened: there the next blank would press a button. */
  private writeOn(event: Event): void {
    const top = this.overlays.getTop();
    if (this.isByMouse && top?.kind === 'popover' && this.document.activeElement?.matches('button')) {
      event.stopPropagation();
      void top.dismiss();
    }
    this.handOn(true);
  }

  /** A key that works on the text is heard there as well. */
  private handOver(event: KeyboardEvent): void {
    this.handOn(true);
    const { activeElement, body } = this.document;
    if (!activeElement || activeElement === body) return;
    event.stopImmediatePropagation();
    if (!activeElement.dispatchEvent(new KeyboardEvent(event.type, event))) event.preventDefault();
  }

  private follow(event: FocusEvent): void {
    const [target] = event.composedPath() as Element[];
    // The frame of a dialog only stands in for what it holds.
    if (target.matches('[role="dialog"]')) this.handOnSoon();
    else if (this.leaving !== 'by press' || target.matches(WRITABLE)) {
      this.holder = event.target as HTMLElement;
      this.surroundings = event.composedPath();
    }
  }

  /** Whoever presses something in a place that is in use goes on there, and not where the keyboard was before. */
  private comeTo(event: Event): void {
    const path = event.composedPath();
    const isNew = ({ place }: KeyboardHeir) => path.includes(place) && !this.surroundings.includes(place);
    const heir = this.heirs.find((other) => isNew(other) && other.isOpen());
    if (!heir) return;
    [this.holder, this.surroundings] = [undefined, path];
    if (this.document.activeElement !== this.document.body) heir.take();
  }

  /** Whoever takes the keyboard on purpose, an embedded page among them, has it by the end of the task. */
  private handOnSoon(): void {
    if (this.leaving) return;
    setTimeout(() => {
      if (this.document.activeElement?.matches('body, [role="dialog"]')) this.handOn();
    });
  }

  /** First the holder gets it back, then whoever is around it, then others. A letter returns only to where one can write. */
  private handOn(isLetter = false): void {
    const { holder, document } = this;
    if (document.activeElement === holder || !this.focus.mayMove()) return;
    const isAround = ({ place }: KeyboardHeir) => this.surroundings.includes(place);
    const mayReturn = holder && this.isWithinReach(holder) && (!isLetter || holder.matches(WRITABLE));
    if (mayReturn && this.heirs.filter(isAround).every((heir) => heir.isOpen())) {
      holder.focus({ preventScroll: true });
      if (document.activeElement === holder) return;
    }
    const open = this.heirs.filter((heir) => heir.isOpen() && this.isWithinReach(heir.place));
    (open.find(isAround) ?? open.at(0))?.take();
  }

  private isWithinReach(element: Element): boolean {
    const top = this.overlays.getTop();
    return !top || !!this.document.getElementById(top.id)?.contains(element);
  }
}
