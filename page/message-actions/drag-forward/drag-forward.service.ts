import { DestroyRef, ElementRef, inject, Injectable, signal } from '@angular/core';
import { Subject } from 'rxjs';
import type { DragForwardHoverTarget, DragForwardSession, DropResolver } from './drag-records';

const TARGET_CLASS = 'is-drop';

/**
 * The page's one drag of messages, and what lies under its pointer. Columns and the sidebar register as areas and are
 * asked only while the pointer is over them, so no bubble or row has to know of dragging.
 */
@Injectable({ providedIn: 'root' })
export class DragForwardService {
  private readonly areas = new Map<Element, DropResolver>();
  private readonly activeSession = signal<DragForwardSession | null>(null);
  private readonly target = signal<DragForwardHoverTarget | null>(null, { equal: isSameTarget });
  private readonly area = signal<Element | null>(null);

  readonly session = this.activeSession.asReadonly();
  readonly hoverTarget = this.target.asReadonly();
  /** The registered element under the pointer, whether or not it offers a target there. */
  readonly pendingArea = this.area.asReadonly();
  /** The column that a drop went to, while the person is asked about it. */
  readonly askedColumnId = signal<string | null>(null);
  /** A drag has ended, with a drop or without. */
  readonly dragEndStream$ = new Subject<void>();

  /** Registers the element of the component that is being made, for as long as it lives. */
  registerArea(resolver: DropResolver): void {
    const element = inject<ElementRef<Element>>(ElementRef).nativeElement;
    this.areas.set(element, resolver);
    inject(DestroyRef).onDestroy(() => this.areas.delete(element));
  }

  beginSession(session: DragForwardSession): void {
    this.activeSession.set(session);
  }

  /** Follows the topmost element under the pointer; null outside the window. */
  hover(hit: Element | null): void {
    const session = this.activeSession();
    let area = session && hit;
    while (area && !this.areas.has(area)) area = area.parentElement;
    const target = session && hit && area && (this.areas.get(area)?.(hit, session) ?? null);

    const marked = this.target()?.element;
    if (marked !== target?.element) marked?.classList.remove(TARGET_CLASS);
    target?.element?.classList.toggle(TARGET_CLASS, true);
    this.area.set(area);
    this.target.set(target);
  }

  resetSession(): void {
    if (!this.activeSession()) return;
    this.hover(null);
    this.activeSession.set(null);
    this.dragEndStream$.next();
  }
}

function isSameTarget(a: object | null, b: object | null): boolean {
  if (!a || !b) return a === b;
  const fields = Object.entries(a);
  return fields.length === Object.keys(b).length && fields.every(([key, value]) => Reflect.get(b, key) === value);
}
