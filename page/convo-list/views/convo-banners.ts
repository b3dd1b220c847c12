import { ChangeDetectionStrategy, ChangeDetectorRef, Component, effect, inject, output } from '@angular/core';
import { arrowDownCircleOutline, chevronForwardOutline, cloudOfflineOutline, phonePortraitOutline } from 'ionicons/icons';
import { Icon } from '@ui/icon';
import { ConvoListState } from '../convo-list-state';
import { ListBanners } from '../list-banners';

@Component({
  selector: 'app-convo-banners',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon],
  providers: [ListBanners],
  host: { role: 'status' },
  styles: `
    :host {
      display: grid;
      padding-inline: var(--vm-5);
    }
    .vm-banner {
      margin-bottom: var(--vm-3);
      text-align: start;
    }
    .vm-link {
      display: block;
    }
  `,
  template: `
    @if (banners.isShowAppMinVersionModal()) {
      <button class="vm-banner vm-banner--warning" (click)="mobileNoticePressed.emit()">
        <app-icon [icon]="icons.phonePortraitOutline" />
        <span>
          <strong>Install Latest Velmora App on Your Mobile</strong>
          You’re not using the latest Velmora app on your mobile.<br />
          For more features and better user experience please update your mobile app to the latest version.
        </span>
        <app-icon class="vm-icon--sm" [icon]="icons.chevronForwardOutline" />
      </button>
    }

    @if (!banners.hasInternetConnection()) {
      <div class="vm-banner vm-banner--danger">
        <app-icon [icon]="icons.cloudOfflineOutline" />
        @if (banners.reconnecting()) {
          <strong>Connecting</strong>
        } @else {
          <div>
            <strong>Computer not connected</strong>
            Make sure your computer has an active internet connection
            <button class="vm-link" (click)="banners.onTryReconnect()">Try Reconnect</button>
          </div>
        }
      </div>
    } @else if (banners.isPhoneUnreachable()) {
      <div class="vm-banner vm-banner--warning">
        <app-icon [icon]="icons.phonePortraitOutline" />
        <div><strong>Phone not connected</strong>{{ banners.phoneHint() }}</div>
      </div>
    }

    @if (banners.newerVersion(); as version) {
      <button class="vm-banner" (click)="banners.downloadLatestApp()">
        <app-icon [icon]="icons.arrowDownCircleOutline" />
        <span>
          <strong>Update available</strong>
          Velmora desktop app {{ version }} available now.<br />
          Click to download the latest version.
        </span>
      </button>
    }
  `,
})
export class ConvoBanners {
  readonly mobileNoticePressed = output();

  protected readonly banners = inject(ListBanners);
  protected readonly icons = { arrowDownCircleOutline, chevronForwardOutline, cloudOfflineOutline, phonePortraitOutline };

  constructor() {
    // One that comes or goes would move the rows from under the pointer.
    const [view, { isAimedAt }] = [inject(ChangeDetectorRef), inject(ConvoListState)];
    effect(() => (isAimedAt() ? view.detach() : view.reattach()));
  }
}
