import { inject, Injectable } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import { KeyboardOwner } from '@ui/keyboard';
import { Overlays } from '@ui/overlays';
import { UpdateAvailableComponent } from './update-available.component';
import { UpdateService } from './update.service';

const DIALOG_ID = 'update-available';

@Injectable({ providedIn: 'root' })
export class UpdateOffer {
  private readonly updateService = inject(UpdateService);
  private readonly overlays = inject(Overlays);
  private readonly keyboard = inject(KeyboardOwner);
  private readonly logger = inject(LoggerService);

  /** Offers a newer version if there is one, and settles when the dialog has closed. A failed check offers nothing. */
  async processAppUpdateAvailability(): Promise<void> {
    try {
      const { isUpdateAvailable, isUpdateMandatory, latestAppDownloadUrl } = await this.updateService.appUpdateInfo();
      if (!isUpdateAvailable) return;
      await this.keyboard.pause();
      const inputs = { isUpdateMandatory, latestAppDownloadUrl };
      const open = this.overlays.stack().find(({ id }) => id === DIALOG_ID);
      await (open ?? this.overlays.open(UpdateAvailableComponent, { id: DIALOG_ID, inputs })).didDismiss;
    } catch (error) {
      this.logger.warn('UpdateOffer: the update check failed', error);
    }
  }
}
