import { CdkTrapFocus } from '@angular/cdk/a11y';
import { ChangeDetectionStrategy, Component, inject, output, viewChild, ViewContainerRef } from '@angular/core';
import { ChatThreadInfoList } from '@core/columns';
import { Icon } from '@ui/icon';
import { Name } from '@ui/name';
import { chevronDownOutline } from 'ionicons/icons';

/** The frame of the floating thread window. In the split view a rail beside it carries the dock button. */
@Component({
  selector: 'thread-view-float-shell',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [CdkTrapFocus, Icon, Name],
  template: `
    <div class="thread-float-shell__frame" role="dialog" aria-modal="true" aria-label="Thread" tabindex="-1" cdkTrapFocus>
      @if (showDockButton()) {
        <div class="thread-float-shell__dock-rail">
          <button
            type="button"
            class="thread-float-shell__dock"
            appName="Dock thread to conversation columns"
            (click)="dockRequested.emit()"
          >
            <app-icon [icon]="dockIcon" />
          </button>
        </div>
      }
      <div class="thread-float-shell"><ng-container #threadViewOutlet /></div>
    </div>
  `,
  styleUrl: './thread-view-float-shell.component.css',
})
export class ThreadViewFloatShellComponent {
  readonly dockRequested = output<void>();
  readonly outlet = viewChild.required('threadViewOutlet', { read: ViewContainerRef });

  protected readonly showDockButton = inject(ChatThreadInfoList).isActivateMultipleThread;
  protected readonly dockIcon = chevronDownOutline;
}
