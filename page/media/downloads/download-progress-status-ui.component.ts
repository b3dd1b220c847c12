/*
 * Draws one of three things for a message's file: a ring that stops the download while it is in
 * progress, a button that starts it, or nothing. Both the ring and the button follow the download
 * state that the service holds for the message, and their clicks go back to that service. Until
 * the total size is known, the ring spins instead of filling.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { contentOf, type RelayJson } from '@core/records';
import { UserState } from '@core/state/user-state';
import { getDeviceId } from '@core/device/stored-keys';
import { Icon } from '@ui/icon';
import { IconButton } from '@ui/icon-button';
import { Name } from '@ui/name';
import { closeOutline, downloadOutline } from 'ionicons/icons';
import { isUnderWay } from './download-state';
import { FileDownloadService } from './file-download.service';

/** Beside a file in a bubble: the button that saves it, then the ring that fills while it arrives. */
@Component({
  selector: 'app-download-progress-status-ui',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon, Name, IconButton],
  styles: `
    :host {
      display: grid;
      place-items: center;
      width: 32px;
      height: 32px;
    }
    .vm-icon-button {
      color: inherit;
    }
    .vm-ring {
      color: var(--link);
    }
  `,
  template: `
    @if (state()?.status === 'progress') {
      <button
        type="button"
        class="vm-ring"
        appName="Stop download"
        [class.vm-ring--spin]="!state()?.unformattedTotalSize"
        [style.--value]="state()?.completionPercentageLastDisplayed"
        (click)="downloads.abortDownload(message().messageId)"
      >
        <app-icon class="vm-icon--xs" [icon]="icons.stop" />
      </button>
    } @else if (canDownload()) {
      <button appIconButton="Download" [icon]="icons.download" (click)="downloads.downloadFileToDirectory(message())"></button>
    }
  `,
})
export class DownloadProgressStatusUiComponent {
  readonly message = input.required<RelayJson>();

  protected readonly downloads = inject(FileDownloadService);
  private readonly users = inject(UserState);

  protected readonly icons = { stop: closeOutline, download: downloadOutline };
  protected readonly state = computed(() => this.downloads.getDownloadState(this.message()));

  /**
   * The template asks for 'progress' first, so this decides about the remaining states only.
   */
  protected readonly canDownload = computed(() => {
    const [message, state] = [this.message(), this.state()];
    const { uploadFrom } = contentOf(message);
    // True only for a file that the current user sent from this very device; one sent by the same
    // user from another device can still be downloaded. The check for a value keeps a missing
    // `uploadFrom` from matching a missing device id.
    const isFromHere = !!uploadFrom && uploadFrom === getDeviceId() && message.from === this.users.getCurrentUserId();
    // An attempt under way withholds the button, so that a second press can't start the same file
    // again; a complete one has nothing left to fetch.
    return !isFromHere && !isUnderWay(state) && state?.status !== 'complete';
  });
}
