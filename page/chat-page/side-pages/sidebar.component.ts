import { ChangeDetectionStrategy, Component, Injector, afterNextRender, inject, signal } from '@angular/core';
import { ConvoListComponent, type FirstColumnEvent } from '@convo-list';
import { PageColumns } from '../columns/page-columns';
import { SidePanels } from '../columns/side-panels';
import { ThreadWindows } from '../threads/thread-windows';
import { AppInfoComponent } from './app-info.component';
import { UserProfileComponent } from './user-profile.component';

/** The first column: the conversation list, and over it the profile or the application's information. */
@Component({
  selector: 'app-sidebar',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [AppInfoComponent, ConvoListComponent, UserProfileComponent],
  host: { class: 'app-column conversation-sidebar' },
  template: `
    <convo-list
      [attr.inert]="sidePage() ? '' : null"
      (onConversationSelect)="pageColumns.onConversationSelect($event)"
      (updateUiInfoOnMessageRepliesClick)="threadWindows.updateUiInfoOnMessageRepliesClick($event)"
      (updateUiInfoOnMessageThreadsClick)="sidePanels.updateUiInfoOnConvoThreadsClick($event)"
      (onConvoListOptionsSelect)="sidePanels.onConvoListOptionsSelect($event)"
      (onSelectMobileAppVersion)="pageColumns.onSelectMobileAppVersion()"
      (firstColumnEventEmitHandler)="open($event)"
    />
    @if (sidePage(); as view) {
      <div id="first-column-overlay-section" animate.enter="is-arriving" animate.leave="is-leaving">
        @if (view === 'userProfile') {
          <user-profile (back)="close()" />
        } @else {
          <app-info (back)="close()" />
        }
      </div>
    }
  `,
  styles: `
    #first-column-overlay-section {
      position: absolute;
      inset: 0 var(--vm-gap-column);
      z-index: var(--vm-z-header);
    }
    .is-arriving {
      animation: slide-in var(--vm-slow) var(--vm-ease-out);
    }
    .is-leaving {
      animation: slide-out var(--vm-base) var(--vm-ease-in-out) forwards;
    }
    @keyframes slide-in {
      from {
        transform: translateX(-100%);
      }
    }
    @keyframes slide-out {
      to {
        transform: translateX(-100%);
      }
    }
  `,
})
export class SidebarComponent {
  protected readonly pageColumns = inject(PageColumns);
  protected readonly sidePanels = inject(SidePanels);
  protected readonly threadWindows = inject(ThreadWindows);
  protected readonly sidePage = signal<FirstColumnEvent['view'] | undefined>(undefined);
  private readonly injector = inject(Injector);
  private opener?: HTMLElement;

  protected open({ view }: FirstColumnEvent): void {
    this.opener = document.activeElement instanceof HTMLElement ? document.activeElement : undefined;
    this.sidePage.set(view);
  }

  protected close(): void {
    this.sidePage.set(undefined);
    afterNextRender(() => this.opener?.focus(), { injector: this.injector });
  }
}
