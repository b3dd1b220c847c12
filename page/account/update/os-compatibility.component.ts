import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { OverlayHandle } from '@ui/overlays';
import { TwoButtonsComponent } from '../dialogs/two-buttons.component';
import { LogoutModalType } from '../session/logout-confirmation.component';
import { LogoutService } from '../session/logout.service';

@Component({
  selector: 'app-os-compatibility',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [TwoButtonsComponent],
  host: { class: 'vm-dialog vm-dialog--ask' },
  template: `
    <header class="vm-dialog__head">
      <h2 class="vm-dialog__title">
        Sorry! At the moment your Apple mobile device can only be paired with a desktop app running on macOS.
      </h2>
    </header>
    <div class="vm-dialog__body">We are working hard to support Apple devices on other operating systems.</div>
    <app-two-buttons
      [left]="{ label: 'Log out', id: 'logout-button' }"
      [right]="{ label: 'Retry', id: 'continue-button' }"
      (leftPressed)="onLogout()"
      (rightPressed)="onContinueClick()"
    />
  `,
})
export class OsCompatibilityComponent {
  private readonly handle = inject(OverlayHandle);
  private readonly logoutService = inject(LogoutService);

  protected onContinueClick(): void {
    void this.handle.dismiss({ dismissed: true }, 'retry');
  }

  protected onLogout(): void {
    void this.logoutService.askAndLogOut(LogoutModalType.platform);
  }
}
