import { effect, ElementRef, inject } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { LoggerService } from '@core/logging/logger.service';
import { fromEvent, merge } from 'rxjs';

const SWITCH = 'convoListKeyboardDebug';
/** Any other key could be part of a text. */
const NAMED_KEYS = /^(Arrow\w+|Enter|Escape|Tab)$/;

/** Logs keys, clicks, the focus and the list's state, when the stored switch is "1" or "true" as the list starts. */
export function initKeyboardDebugLog(stateOf: () => object): void {
  if (!['1', 'true'].includes(localStorage.getItem(SWITCH) ?? '')) return;
  const list = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  const loggerService = inject(LoggerService);
  const log = (name: string, data: object) => loggerService.info(`[ConvoList][Debug] ${name}`, data);

  effect(() => log('state', stateOf()));
  merge(...['keydown', 'click', 'focusin', 'focusout'].map((type) => fromEvent(document, type, { capture: true })))
    .pipe(takeUntilDestroyed())
    .subscribe((event) =>
      log(event.type, {
        key: event instanceof KeyboardEvent && NAMED_KEYS.test(event.key) ? event.key : undefined,
        targetTag: (event.target as Element).tagName,
        activeElementTag: document.activeElement?.tagName,
        insideConversationList: event.composedPath().includes(list),
        ...stateOf(),
      }),
    );
}
