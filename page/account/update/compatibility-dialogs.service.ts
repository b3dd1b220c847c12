import { inject, Injectable } from '@angular/core';
import type { QueryType } from '@core/records';
import { PingPongService } from '@relay/connection/ping-pong.service';
import { KeyboardOwner } from '@ui/keyboard';
import { Overlays } from '@ui/overlays';
import { PhoneQueries } from '../sync/phone-queries.service';
import { OsCompatibilityComponent } from './os-compatibility.component';
import { VersionCompatibilityComponent } from './version-compatibility.component';

const VERSION_DIALOG = 'version-compatibility';
const RETRY_REASON = 'resumed-ping-on-version-incompatible-modal-close';

/** Tells the user that the phone and this program do not fit. Each dialog is open at most once. */
@Injectable({ providedIn: 'root' })
export class CompatibilityDialogs {
  private readonly overlays = inject(Overlays);
  private readonly keyboard = inject(KeyboardOwner);
  private readonly pingPong = inject(PingPongService);
  private readonly phoneQueries = inject(PhoneQueries);

  /** "Retry" repeats the refused query and pings; a phone that is still too old brings the dialog back. */
  async presentVersionIncompatibilityModal(queryType?: QueryType): Promise<void> {
    const id = VERSION_DIALOG;
    await this.keyboard.pause();
    if (this.overlays.isModalOpen(id)) return;
    const dialog = this.overlays.open(VersionCompatibilityComponent, { id, inputs: { queryType }, backdropDismiss: false });
    if ((await dialog.didDismiss).role !== 'continue') return;
    this.phoneQueries.askForWhatIsMissing();
    this.pingPong.sendPing(RETRY_REASON);
  }

  /** Settles once no version dialog is open. */
  async versionDialogClosed(): Promise<void> {
    await this.overlays.stack().find(({ id }) => id === VERSION_DIALOG)?.didDismiss;
  }

  async presentPlatformIncompatibilityModal(): Promise<void> {
    const id = 'os-incompatible';
    await this.keyboard.pause();
    if (this.overlays.isModalOpen(id)) return;
    const dialog = this.overlays.open(OsCompatibilityComponent, { id, backdropDismiss: false });
    if ((await dialog.didDismiss).role === 'retry') this.pingPong.sendPing(RETRY_REASON);
  }
}
