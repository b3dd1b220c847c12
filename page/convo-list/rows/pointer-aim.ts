import { ElementRef, inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { debounceTime, filter, fromEvent, map, merge } from 'rxjs';
import { ConvoListState } from '../convo-list-state';

/** So long after its last move the pointer may still be about to press. */
const PRESS_MS = 500;

/** Notes when the person is about to press something in the sidebar, so that it does not move from under the pointer. */
@Injectable()
export class PointerAim {
  constructor() {
    const list = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    const { isAimedAt } = inject(ConvoListState);
    const on = (target: Node, types: string[]) =>
      merge(...types.map((type) => fromEvent<PointerEvent>(target, type, { capture: true, passive: true })));
    // An open menu lies over the list, and lets a press through.
    const moves$ = on(document, ['pointermove', 'pointerdown']).pipe(
      filter(({ clientX }) => clientX < list.getBoundingClientRect().right),
    );
    const pauses$ = moves$.pipe(
      debounceTime(PRESS_MS),
      filter(({ buttons }) => buttons === 0),
    );
    const ends$ = merge(pauses$, on(document, ['pointerup', 'pointercancel', 'keydown']));
    merge(moves$.pipe(map(() => true)), ends$.pipe(map(() => false)))
      .pipe(takeUntilDestroyed())
      .subscribe((isAiming) => isAimedAt.set(isAiming));
  }
}
