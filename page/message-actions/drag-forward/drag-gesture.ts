import { DOCUMENT, inject, Injectable } from '@angular/core';
import { filter, firstValueFrom, fromEvent, merge, type Observable, switchMap, take, takeUntil, timer } from 'rxjs';
import { DragForwardService } from './drag-forward.service';
import { DragOverlay, type PreviewOptions } from './drag-overlay';
import type { DragForwardHoverTarget, DragForwardSession, DropPoint } from './drag-records';

/** A press that moves less is no drag. */
const THRESHOLD_PX = 5;
const BODY_CLASS = 'drag-forward-active';

export interface DragStart extends PreviewOptions {
  readonly session: DragForwardSession;
  /** Leaving `bounds` ends the drag. */
  readonly isConfined: boolean;
}

export interface Drop {
  readonly session: DragForwardSession;
  readonly target: DragForwardHoverTarget;
  readonly at: DropPoint;
}

/** Follows the pointer from a press on a handle to its release. It listens on the window: the handle may go meanwhile. */
@Injectable({ providedIn: 'root' })
export class DragGesture {
  private readonly service = inject(DragForwardService);
  private readonly overlay = inject(DragOverlay);
  private readonly document = inject(DOCUMENT);

  /**
   * `begin` is asked once the pointer has moved, and may refuse. Gives nothing when the drag came to nothing: let go
   * over no target, Escape, the pointer or the window lost, or the session reset by somebody else.
   */
  async follow(press: PointerEvent, begin: () => DragStart | null): Promise<Drop | null> {
    const pointer = (type: string) => on<PointerEvent>(type).pipe(filter(({ pointerId }) => pointerId === press.pointerId));
    const [move$, release$] = [pointer('pointermove'), pointer('pointerup')];
    const lost$ = merge(pointer('pointercancel'), fromEvent(window, 'blur'), move$.pipe(filter(({ buttons }) => !(buttons & 1))));

    const isFar = ({ x, y }: PointerEvent) => Math.hypot(x - press.x, y - press.y) >= THRESHOLD_PX;
    const firstMove = await firstOf(move$.pipe(filter(isFar)), merge(release$, lost$));
    const start = firstMove && !this.service.session() && begin();
    if (!start) return null;

    this.swallowClick(release$.pipe(takeUntil(lost$)));
    const release = await this.drag(start, firstMove, move$, firstOf(release$, merge(lost$, this.service.dragEndStream$)));
    const target = release && this.service.hoverTarget();
    this.service.resetSession();
    return target && { session: start.session, target, at: { x: release.x, y: release.y, bounds: start.bounds } };
  }

  private async drag(
    start: DragStart,
    firstMove: PointerEvent,
    move$: Observable<PointerEvent>,
    ending: Promise<PointerEvent | null>,
  ): Promise<PointerEvent | null> {
    this.service.beginSession(start.session);
    this.document.body.classList.add(BODY_CLASS);
    const preview = this.overlay.showPreview(start);

    let point = firstMove;
    const moveTo = (event = point) => {
      point = event;
      if (start.isConfined && !isWithin(start.bounds, point)) return this.service.resetSession();
      this.service.hover(this.document.elementFromPoint(point.x, point.y));
      preview.moveTo(point);
    };
    const listening = move$.subscribe(moveTo);
    listening.add(on('scroll').subscribe(() => moveTo()));
    listening.add(on<KeyboardEvent>('keydown').subscribe((event) => this.takeKey(event)));
    moveTo();

    const release = await ending;
    if (release) moveTo(release);
    listening.unsubscribe();
    preview.remove();
    this.document.body.classList.remove(BODY_CLASS);
    return release;
  }

  /** Ahead of the page's dispatcher, which a dialog around the column would never let the press reach. */
  private takeKey(event: KeyboardEvent): void {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    this.service.resetSession();
  }

  /** Press and release make a click on whatever holds both, even when the drag has ended in between. */
  private swallowClick(release$: Observable<PointerEvent>): void {
    const click$ = on('click').pipe(takeUntil(merge(timer(0), on('pointerdown'))));
    release$
      .pipe(
        take(1),
        switchMap(() => click$),
      )
      .subscribe((click) => click.stopImmediatePropagation());
  }
}

function on<Type extends Event>(type: string): Observable<Type> {
  return fromEvent<Type>(window, type, { capture: true });
}

function firstOf<Value>(values$: Observable<Value>, end$: Observable<unknown>): Promise<Value | null> {
  return firstValueFrom(values$.pipe(takeUntil(end$)), { defaultValue: null });
}

function isWithin(box: DOMRect | null, { x, y }: MouseEvent): boolean {
  return !box || (x >= box.left && x <= box.right && y >= box.top && y <= box.bottom);
}
