import { inject, Injectable } from '@angular/core';
import { Overlays } from '@ui/overlays';
import { isBrowserWindowInFocus } from '../device/stored-keys';

/** Whether the person can see what the page shows, for services that know nothing of views. */
@Injectable({ providedIn: 'root' })
export class WindowState {
  private readonly overlays = inject(Overlays);

  isFocused(): boolean {
    return isBrowserWindowInFocus();
  }

  isAnyModalOpen(): boolean {
    return this.overlays.isAnyModalOpen();
  }
}
