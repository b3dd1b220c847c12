import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { OverlayHandle } from '@ui/overlays';
import { Question } from '../dialogs/question';
import { LogoutModalType } from '../dialogs/logout-confirmation.component';
import { LogoutService } from '../sync/logout.service';

@Component({
  selector: 'app-os-compatibility',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Question],
  host: { class: 'vm-dialog vm-dialog--ask' },
  template: `
    <app-question
      heading="Sorry! At the moment your Apple mobile device can only be paired with a desktop app running on macOS."
      [left]="{ label: 'Log out', id: 'logout-button' }"
      [right]="{ label: 'Retry', id: 'continue-button' }"
      (leftPressed)="onLogout()"
      (rightPressed)="onContinueClick()"
      >We are working hard to support Apple devices on other operating systems.</app-question
    >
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
