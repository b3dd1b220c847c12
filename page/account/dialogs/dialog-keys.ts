import { inject } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { writes } from '@ui/keyboard';
import { OverlayHandle, Overlays } from '@ui/overlays';
import { fromEvent } from 'rxjs';

/**
 * Gives the dialog under construction these keys, wherever the focus is, for as long as no other lies above it. `heedWords` hears of
 * each key that writes.
 */
export function bindDialogKeys(
  actions: Partial<Record<string, (event: KeyboardEvent) => void>>,
  heedWords?: (event: KeyboardEvent) => void,
): void {
  const overlays = inject(Overlays);
  const handle = inject(OverlayHandle);
  fromEvent<KeyboardEvent>(document, 'keydown')
    .pipe(takeUntilDestroyed())
    .subscribe((event) => {
      if (event.defaultPrevented || overlays.getTop() !== handle) return;
      if (writes(event)) heedWords?.(event);
      const action = actions[event.key];
      if (!action) return;
      event.preventDefault();
      // A key held down since the screen before must not answer a question that nobody has read.
      if (!event.repeat) action(event);
    });
}
