import type { Signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { fromEvent, map } from 'rxjs';

/** False while the window is minimised or covered. To be called in an injection context. */
export function pageVisibility(): Signal<boolean> {
  return toSignal(fromEvent(document, 'visibilitychange').pipe(map(() => !document.hidden)), { initialValue: !document.hidden });
}
