import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import { ShellBridge } from '@core/shell/shell-bridge';
import { OverlayHandle } from '@ui/overlays';
import { TwoButtonsComponent } from '../dialogs/two-buttons.component';

@Component({
  selector: 'app-update-available',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [TwoButtonsComponent],
  host: { class: 'vm-dialog vm-dialog--ask' },
  template: `
    <header class="vm-dialog__head">
      <img src="assets/appIcon.png" alt="" width="32" height="32" />
      <h2 class="vm-dialog__title">Velmora needs an update</h2>
    </header>
    <div class="vm-dialog__body">To use this app, download the latest version</div>
    <app-two-buttons
      [left]="isUpdateMandatory() ? undefined : { label: 'SKIP', id: 'skip-button' }"
      [right]="{ label: 'DOWNLOAD', id: 'update-button' }"
      (leftPressed)="onSkipClick()"
      (rightPressed)="onUpdateClick()"
    />
  `,
})
export class UpdateAvailableComponent {
  private readonly handle = inject(OverlayHandle);
  private readonly shellBridge = inject(ShellBridge);

  readonly isUpdateMandatory = input(false);
  readonly latestAppDownloadUrl = input.required<string>();

  protected onSkipClick(): void {
    void this.handle.dismiss({ dismissed: true }, 'logout');
  }

  protected onUpdateClick(): void {
    this.shellBridge.openInBrowser(this.latestAppDownloadUrl());
  }
}
