import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { filter, fromEvent } from 'rxjs';

const BACK_AND_FORWARD = [3, 4];

/** Keeps the mouse's back and forward buttons from leaving the view under construction. */
export function ignoreHistoryButtons(): void {
  fromEvent<MouseEvent>(window, 'mouseup', { capture: true })
    .pipe(
      filter(({ button }) => BACK_AND_FORWARD.includes(button)),
      takeUntilDestroyed(),
    )
    .subscribe((event) => {
      event.stopPropagation();
      event.preventDefault();
    });
}
