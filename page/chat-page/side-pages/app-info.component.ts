import { ChangeDetectionStrategy, Component, output } from '@angular/core';
import { getAppName } from '@core/device/stored-keys';
import { SidePageComponent } from './side-page.component';

@Component({
  selector: 'app-info',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [SidePageComponent],
  template: `
    <app-side-page heading="App info" (back)="back.emit()">
      <div id="app-info-content" class="vm-empty">
        <strong>{{ version }}</strong>
        <img alt="Velmora" width="96" height="96" draggable="false" [src]="logo" />
        Private messaging, end-to-end encrypted.
      </div>
    </app-side-page>
  `,
  styles: `
    .vm-empty {
      gap: var(--vm-6);
      user-select: none;
    }
  `,
})
export class AppInfoComponent {
  readonly back = output();
  /** As the shell reported it; the version that the page was built with is no substitute. */
  protected readonly version = localStorage.getItem('app_version') ?? '';
  protected readonly logo = getAppName() === 'velmora-agent' ? 'assets/appIcon.png' : 'assets/appIcon_splash.png';
}
