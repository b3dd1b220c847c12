import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { arrowBackOutline, ellipsisHorizontal, videocamOutline } from 'ionicons/icons';
import { ShellBridge } from '@core/shell/shell-bridge';
import { AppUtils } from '@core/utils';
import { Icon } from '@ui/icon';
import { Tooltip } from '@ui/tooltip';
import { ListMenus } from '../list-menus';
import { ListSections } from '../list-sections';

@Component({
  selector: 'app-convo-toolbar',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon, Tooltip],
  styles: `
    :host {
      display: flex;
      align-items: center;
      gap: var(--vm-4);
      min-height: 56px;
      padding: var(--vm-5) var(--vm-5) var(--vm-4);
    }
    h2 {
      font: var(--vm-type-title);
    }
  `,
  template: `
    @if (sections.showArchivedConvo()) {
      <button
        id="convo_list_back_button"
        class="vm-icon-button"
        aria-label="Go Back"
        appTooltip="Go Back"
        (click)="sections.toggleArchive()"
      >
        <app-icon [icon]="icons.arrowBackOutline" />
      </button>
      <h2>Hidden Chats</h2>
    } @else {
      @if (shellBridge.isInShell) {
        <button class="vm-button vm-button--outlined" (click)="startMeeting()">
          <app-icon [icon]="icons.videocamOutline" />
          Start meeting
        </button>
      }
      <span class="vm-spacer"></span>
      <button
        #more
        id="convo_list_menu_button"
        class="vm-button vm-button--outlined vm-button--icon"
        aria-label="More"
        aria-haspopup="menu"
        appTooltip="More"
        (click)="menus.onTabsMenuPopover(more)"
      >
        <app-icon [icon]="icons.ellipsisHorizontal" />
      </button>
    }
  `,
})
export class ConvoToolbar {
  protected readonly sections = inject(ListSections);
  protected readonly menus = inject(ListMenus);
  protected readonly shellBridge = inject(ShellBridge);
  protected readonly icons = { arrowBackOutline, ellipsisHorizontal, videocamOutline };

  protected startMeeting(): void {
    const meeting = AppUtils.constructHalyardStartMeetingParameters({
      callType: 1,
      callDirection: 2,
      always_on: true,
      participantList: [],
      groupId: '',
    });
    this.shellBridge.bridge.send('make-halyard-call', meeting);
  }
}
