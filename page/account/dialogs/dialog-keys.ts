import { inject } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { OverlayHandle, Overlays } from '@ui/overlays';
import { fromEvent } from 'rxjs';

/** Gives the dialog under construction these keys, wherever the focus is, for as long as no other lies above it. */
export function bindDialogKeys(actions: Partial<Record<string, (event: KeyboardEvent) => void>>): void {
  const overlays = inject(Overlays);
  const handle = inject(OverlayHandle);
  fromEvent<KeyboardEvent>(document, 'keydown')
    .pipe(takeUntilDestroyed())
    .subscribe((event) => {
      const action = actions[event.key];
      if (!action || event.defaultPrevented || event.isComposing || overlays.getTop() !== handle) return;
      event.preventDefault();
      // A key held down since the screen before must not answer a question that nobody has read.
      if (!event.repeat) action(event);
    });
}
