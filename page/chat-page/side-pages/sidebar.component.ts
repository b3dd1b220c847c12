import { ChangeDetectionStrategy, Component, ElementRef, inject, signal } from '@angular/core';
import { ConvoListComponent, type FirstColumnEvent } from '@convo-list';
import { KeyboardOwner, ShortcutRank } from '@ui/keyboard';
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
      (firstColumnEventEmitHandler)="sidePage.set($event.view)"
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
  private readonly keyboard = inject(KeyboardOwner);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  constructor() {
    // It is asked before the list would get the keyboard, which can't take it as long as it is covered.
    this.keyboard.addShortcut(ShortcutRank.Page, ({ key }) => key === 'Escape' && this.close());
  }

  /** Answers whether there was anything to close. Whoever writes in a chat beside it goes on there. */
  protected close(): boolean {
    if (!this.sidePage()) return false;
    this.sidePage.set(undefined);
    if (this.element.contains(document.activeElement)) this.keyboard.leave();
    return true;
  }
}
