import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import { ShellBridge } from '@core/shell/shell-bridge';
import { OverlayHandle } from '@ui/overlays';
import { Question } from '../dialogs/question';

@Component({
  selector: 'app-update-available',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Question],
  host: { class: 'vm-dialog vm-dialog--ask' },
  template: `
    <app-question
      heading="Velmora needs an update"
      [left]="isUpdateMandatory() ? undefined : { label: 'SKIP', id: 'skip-button' }"
      [right]="{ label: 'DOWNLOAD', id: 'update-button' }"
      (leftPressed)="onSkipClick()"
      (rightPressed)="onUpdateClick()"
      ><img src="assets/appIcon.png" alt="" width="32" height="32" />To use this app, download the latest version</app-question
    >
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
