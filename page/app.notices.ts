import { inject, provideEnvironmentInitializer } from '@angular/core';
import { ShellBridge } from '@core/shell/shell-bridge';
import { throttleTime } from 'rxjs';
import { DbOperationService } from '@db/db-operation.service';
import { Toasts } from '@ui/overlays';

/** A disk that fails, fails every write: one toast stands for all that come while it is shown. */
const NOTICE_MS = 10_000;
const DISK_FULL = 'Your disk is full. Messages cannot be saved until you free some space.';
const WRITE_FAILED = 'Something could not be saved on this computer. Check your disk and try again.';
const NO_BROWSER = 'Could not open your browser';

/** Tells the person, on whatever page, what the local database could not store and the system could not open. */
export const noticesProvider = provideEnvironmentInitializer(() => {
  const toasts = inject(Toasts);
  inject(DbOperationService)
    .writeFailed$.pipe(throttleTime(NOTICE_MS))
    .subscribe(({ isDiskFull }) => toasts.presentToast(isDiskFull ? DISK_FULL : WRITE_FAILED, NOTICE_MS));
  inject(ShellBridge).unopened$.subscribe((address) => {
    const copy = { label: 'Copy link', run: () => void navigator.clipboard.writeText(address) };
    toasts.presentToast(NO_BROWSER, NOTICE_MS, copy);
  });
});
