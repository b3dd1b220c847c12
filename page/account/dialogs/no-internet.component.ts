import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { OverlayHandle } from '@ui/overlays';
import { delay, filter, interval } from 'rxjs';
import { bindDialogKeys } from './dialog-keys';

export enum ConnectionError {
  /** The computer is offline. */
  lost = -1,
  /** A request got no answer. */
  noAnswer = 0,
}

const ONLINE_CHECK_MS = 1000;
const CLOSE_DELAY_MS = 100;

/** Opened for a lost connection, it closes by itself once the computer is online. */
@Component({
  selector: 'app-no-internet',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { class: 'vm-dialog vm-dialog--ask' },
  template: `
    <header class="vm-dialog__head"><h2 class="vm-dialog__title">Computer not connected</h2></header>
    <div class="vm-dialog__body" role="alert">Make sure your computer has an active internet connection.</div>
    <footer class="vm-dialog__foot">
      <button type="button" class="vm-button vm-button--primary" (click)="handle.dismiss()">Retry</button>
    </footer>
  `,
  styles: `
    footer {
      padding-top: var(--vm-7);
    }
  `,
})
export class NoInternetComponent {
  protected readonly handle = inject(OverlayHandle);

  readonly errorCode = input(ConnectionError.lost);

  constructor() {
    // It opens unasked, perhaps under the hands of someone who is typing.
    bindDialogKeys({ Enter: () => undefined });
    interval(ONLINE_CHECK_MS)
      .pipe(
        filter(() => this.errorCode() === ConnectionError.lost && navigator.onLine),
        delay(CLOSE_DELAY_MS),
        takeUntilDestroyed(),
      )
      .subscribe(() => void this.handle.dismiss());
  }
}
