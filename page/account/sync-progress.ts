import { inject, Injectable, signal } from '@angular/core';
import { DataShareService } from '@core/state/data-share.service';

/** How far the synchronisation at the start has come. */
@Injectable({ providedIn: 'root' })
export class SyncProgress {
  /** From 0 to 1. */
  readonly progressValue = signal(0);
  readonly currentOnGoingOperationMsg = signal('');
  readonly syncComplete = signal(false);
  readonly isServiceContactFetchingCompleted = signal(false);

  constructor() {
    inject(DataShareService).signedOut$.subscribe(() => {
      this.progressValue.set(0);
      this.currentOnGoingOperationMsg.set('');
      this.syncComplete.set(false);
      this.isServiceContactFetchingCompleted.set(false);
    });
  }
}
