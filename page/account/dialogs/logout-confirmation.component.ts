/*
 * Asks how far a logout shall reach, or merely whether to log out, and hands the choice back as
 * the role of its dismissal. Opened from the menu it offers all devices or this one; for the other
 * origins it offers No and Yes, where Yes means this device only. Neither form starts with a
 * highlighted button, so Enter answers nothing until a button has been chosen.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { OverlayHandle } from '@ui/overlays';
import { Question } from './question';

export enum LogoutType {
  allDevices = 'all_devices',
  currentDevice = 'current_device',
}

/** Who asks: "generic" the menu, the others the dialog of that name. */
export enum LogoutModalType {
  generic = 'generic',
  noConnection = 'no-connection',
  version = 'version',
  platform = 'platform',
}

/** Closes with a `LogoutType` as its role when the user wants to log out; the logout is its opener's. */
@Component({
  selector: 'app-logout-confirmation',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Question],
  host: { class: 'vm-dialog vm-dialog--ask' },
  template: `
    @if (logoutModalType() === forms.generic) {
      <app-question
        heading="Do you want to logout from all devices or just this device?"
        [initial]="null"
        [left]="{ label: 'All Devices', id: 'logout-all' }"
        [right]="{ label: 'This Device', id: 'logout-current' }"
        (leftPressed)="onLogoutConfirmation(true)"
        (rightPressed)="onLogoutConfirmation(false)"
        >{{ loss() }}</app-question
      >
    } @else {
      <app-question
        heading="Are you sure you want to logout?"
        [initial]="null"
        [left]="{ label: 'No', id: 'logout-no' }"
        [right]="{ label: 'Yes', id: 'logout-yes' }"
        (leftPressed)="handle.dismiss()"
        (rightPressed)="onLogoutConfirmation(false)"
        >{{ loss() }}</app-question
      >
    }
  `,
})
export class LogoutConfirmationComponent {
  protected readonly handle = inject(OverlayHandle);
  /**
   * A template sees only members of its class, so the enum is made one.
   */
  protected readonly forms = LogoutModalType;

  readonly logoutModalType = input(LogoutModalType.generic);
  /** Known a moment after the question is there. */
  readonly hasUnsent = input(false);
  /**
   * Computed, so that the warning appears in the open dialog as soon as the input turns true.
   */
  protected readonly loss = computed(() => (this.hasUnsent() ? 'What has not been sent yet will be lost.' : ''));

  /**
   * Serves only the answers that log out; "No" passes no role at all. The origin goes back as
   * data: opened with "version", Yes closes with the data "version" and the role "current_device".
   */
  protected onLogoutConfirmation(allDevices: boolean): void {
    void this.handle.dismiss(this.logoutModalType(), allDevices ? LogoutType.allDevices : LogoutType.currentDevice);
  }
}
