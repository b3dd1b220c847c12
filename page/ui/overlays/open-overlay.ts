import type { DialogRef } from '@angular/cdk/dialog';
import { Subject, firstValueFrom } from 'rxjs';
import type { DismissGuard, Dismissal, OverlayHandle, OverlayKind } from './overlay-handle';

/** The handle as `Overlays` sees it. It exists before its dialog, since the dialog's component injects it. */
export class OpenOverlay<Data = unknown> implements OverlayHandle<Data> {
  private readonly dismissed$ = new Subject<Dismissal<Data>>();
  readonly didDismiss = firstValueFrom(this.dismissed$);

  private dialog?: DialogRef;
  private result: Dismissal<Data> = {};
  private isGuardDeciding = false;
  private isClosed = false;

  constructor(
    readonly id: string,
    readonly kind: OverlayKind,
    private readonly guard?: DismissGuard,
    readonly isForm = false,
  ) {}

  attach(dialog: DialogRef): void {
    this.dialog = dialog;
    dialog.closed.subscribe(() => {
      this.isClosed = true;
      this.dismissed$.next(this.result);
    });
    if (this.isClosed) dialog.close();
  }

  async dismiss(data?: Data, role?: string): Promise<boolean> {
    if (this.isClosed || this.isGuardDeciding) return false;
    if (this.guard) {
      this.isGuardDeciding = true;
      try {
        if (!(await this.guard(data, role))) return false;
      } finally {
        this.isGuardDeciding = false;
      }
    }
    this.close({ data, role });
    return true;
  }

  /** Closes without asking the guard. */
  close(result: Dismissal<Data> = {}): void {
    this.result = result;
    this.isClosed = true;
    this.dialog?.close();
  }

  setInput(name: string, value: unknown): void {
    this.dialog?.componentRef?.setInput(name, value);
  }
}
