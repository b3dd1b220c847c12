import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { isMacPlatform } from '@core/device/platform';
import { arrowBackOutline, createOutline, ellipsisHorizontal, videocamOutline } from 'ionicons/icons';
import { ShellBridge } from '@core/shell/shell-bridge';
import { CallContinuity, CallIndicator } from '@groups';
import { Icon } from '@ui/icon';
import { IconButton } from '@ui/icon-button';
import { Name } from '@ui/name';
import { Tooltip } from '@ui/tooltip';
import { ListKeyboard } from '../list-keyboard';
import { ListMenus } from '../list-menus';
import { ListOpening } from '../list-opening';
import { ListSections } from '../rows/list-sections';

@Component({
  selector: 'app-convo-toolbar',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [CallIndicator, Icon, Name, Tooltip, IconButton],
  styles: `
    :host {
      display: flex;
      flex-wrap: wrap;
      align-items: center;
      gap: var(--vm-4);
      min-height: 56px;
      padding: var(--vm-5) var(--vm-5) var(--vm-4);
    }
    h2 {
      margin: 0;
      font: var(--vm-type-title);
    }
    /* Where less is left than its three icons need, it goes below the call indicator. */
    .actions {
      container-type: inline-size;
      display: flex;
      flex: 1 0 124px;
      gap: var(--vm-4);
    }
    #convo_list_menu_button {
      margin-inline-start: auto;
    }
    @container (width < 320px) {
      .vm-button {
        width: 36px;
        padding: 0;
      }
      .label {
        display: none;
      }
    }
  `,
  template: `
    @if (sections.showArchivedConvo()) {
      <button
        id="convo_list_back_button"
        appIconButton="Go Back"
        [icon]="icons.arrowBackOutline"
        (click)="keyboard.toggleArchive()"
      ></button>
      <h2>Hidden Chats</h2>
    } @else {
      @if (callContinuity.calls().length > 0) {
        <app-call-indicator />
      }
      <div class="actions">
        <button
          id="contactIcon"
          class="vm-button vm-button--primary"
          aria-haspopup="dialog"
          [attr.aria-label]="'Open a new chat (shortcut ' + newChatShortcut + ')'"
          [appTooltip]="'New chat (' + newChatShortcut + ')'"
          (click)="opening.openNewChatModal()"
        >
          <app-icon [icon]="icons.createOutline" />
          <span class="label">New chat</span>
        </button>
        @if (shellBridge.isInShell) {
          <button class="vm-button vm-button--outlined" appName="Start meeting" (click)="callContinuity.startMeeting()">
            <app-icon [icon]="icons.videocamOutline" />
            <span class="label">Start meeting</span>
          </button>
        }
        <button
          #more
          id="convo_list_menu_button"
          class="vm-button vm-button--outlined vm-button--icon"
          appName="More"
          aria-haspopup="menu"
          (click)="menus.onTabsMenuPopover(more)"
        >
          <app-icon [icon]="icons.ellipsisHorizontal" />
        </button>
      </div>
    }
  `,
})
export class ConvoToolbar {
  protected readonly sections = inject(ListSections);
  protected readonly menus = inject(ListMenus);
  protected readonly opening = inject(ListOpening);
  protected readonly keyboard = inject(ListKeyboard);
  protected readonly callContinuity = inject(CallContinuity);
  protected readonly shellBridge = inject(ShellBridge);

  protected readonly icons = { arrowBackOutline, createOutline, ellipsisHorizontal, videocamOutline };
  protected readonly newChatShortcut = isMacPlatform() ? '⌘K' : 'Ctrl+K';
}
