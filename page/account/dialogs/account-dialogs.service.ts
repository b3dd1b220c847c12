import { DestroyRef, inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ConnectionState } from '@relay/connection/connection-state';
import { Overlays } from '@ui/overlays';
import { distinctUntilChanged } from 'rxjs';
import { AlertModalComponent } from './alert-modal.component';
import type { AlertType } from './alert-type';
import { GenericConfirmationModalComponent } from './generic-confirmation-modal.component';
import { ConnectionError, NoInternetComponent } from './no-internet.component';

const NO_INTERNET = 'no-internet';

/** Opens the small dialogs that the whole page shares. Each promise settles when its dialog is gone. */
@Injectable({ providedIn: 'root' })
export class AccountDialogs {
  private readonly overlays = inject(Overlays);
  private readonly connections = inject(ConnectionState);

  /** While an alert of this type is open, no second one says the same. */
  async alert(type: AlertType, details: { fileName?: string; retryTime?: number } = {}): Promise<void> {
    const id = `alert-${type}`;
    await (this.find(id) ?? this.overlays.open(AlertModalComponent, { id, inputs: { type, ...details } })).didDismiss;
  }

  dismissAlert(type: AlertType): void {
    void this.find(`alert-${type}`)?.dismiss();
  }

  /** True for "Yes" or "Ok"; a click outside counts as no. */
  async confirm(
    title: string,
    { id, ...look }: { id?: string; isOptionCancelOK?: boolean; isDestructive?: boolean } = {},
  ): Promise<boolean> {
    const dialog = this.overlays.open(GenericConfirmationModalComponent, { id, inputs: { title, ...look } });
    return (await dialog.didDismiss).role === 'Yes';
  }

  /** Asks somebody who has left a text that is neither saved nor given up. */
  offerToSave(label: string): Promise<boolean> {
    return this.confirm(`Do you want to save the changed ${label}?`);
  }

  /** Counts as no. */
  dismissQuestion(id: string): void {
    void this.find(id)?.dismiss();
  }

  /** There is at most one, whoever asks. */
  async presentNoInternetModal(): Promise<void> {
    const inputs = { errorCode: navigator.onLine ? ConnectionError.noAnswer : ConnectionError.lost };
    const options = { id: NO_INTERNET, inputs, backdropDismiss: false };
    await (this.find(NO_INTERNET) ?? this.overlays.open(NoInternetComponent, options)).didDismiss;
  }

  dismissNoInternetModal(): void {
    void this.find(NO_INTERNET)?.dismiss();
  }

  /** Covers the view under construction with the no-connection dialog whenever the computer is offline. */
  coverWhileOffline(): void {
    inject(DestroyRef).onDestroy(() => this.dismissNoInternetModal());
    this.connections.connectionStatus.pipe(distinctUntilChanged(), takeUntilDestroyed()).subscribe((isOnline) => {
      if (isOnline) this.dismissNoInternetModal();
      else void this.presentNoInternetModal();
    });
  }

  private find(id: string) {
    return this.overlays.stack().find((handle) => handle.id === id);
  }
}
