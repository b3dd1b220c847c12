import { ChangeDetectionStrategy, Component, computed, inject } from '@angular/core';
import { ShellBridge } from '@core/shell/shell-bridge';
import { Icon } from '@ui/icon';
import { Tooltip } from '@ui/tooltip';
import {
  closeOutline,
  notificationsOffOutline,
  notificationsOutline,
  pin,
  pinOutline,
  radioButtonOff,
  radioButtonOn,
  snow,
  snowOutline,
} from 'ionicons/icons';
import { closeShortcutLabel } from '../close-shortcut';
import { ChatThreadState } from '../core';
import { ColumnPreferences } from '../navigation';

interface Switch {
  name: 'freeze' | 'focus' | 'mute' | 'pin' | 'close';
  icon: string;
  tooltip: string;
  label: string;
  isActive?: boolean;
  isDisabled?: boolean;
  press: () => unknown;
}

/** The small switches on a column's top edge. */
@Component({
  selector: 'app-column-strip',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon, Tooltip],
  host: { class: 'chat-thread-floating-actions' },
  template: `
    @for (switch of switches(); track switch.name) {
      <button
        type="button"
        class="chat-thread-floating-button chat-thread-floating-button--{{ switch.name }}"
        [class.chat-thread-floating-button--active]="switch.isActive"
        [attr.aria-label]="switch.label"
        [appTooltip]="switch.tooltip"
        [disabled]="switch.isDisabled"
        (click)="switch.press(); $event.stopPropagation()"
      >
        <app-icon [icon]="switch.icon" [class.vm-icon--pin]="switch.name === 'pin'" />
      </button>
    }
  `,
})
export class ColumnStrip {
  private readonly state = inject(ChatThreadState);
  private readonly preferences = inject(ColumnPreferences);
  private readonly closeShortcut = closeShortcutLabel(inject(ShellBridge).isInShell);

  protected readonly switches = computed(() => {
    const isSplitView = this.preferences.isSplitView();
    return [
      ...(isSplitView && !this.preferences.isFocusModeActive() ? [this.freeze()] : []),
      ...(isSplitView ? [this.focus()] : []),
      ...(this.state.isSelfChat() ? [] : [this.mute()]),
      this.pin(),
      this.close(),
    ];
  });

  private freeze(): Switch {
    const isActive = this.preferences.isPinned();
    return {
      name: 'freeze',
      icon: isActive ? snow : snowOutline,
      tooltip: isActive ? 'Frozen Column' : 'Freeze Column',
      label: isActive ? 'Frozen column' : 'Freeze column',
      isActive,
      isDisabled: !this.preferences.isEnableToPinned(),
      press: () => this.preferences.pinInMultithreadList(),
    };
  }

  private focus(): Switch {
    const isActive = this.preferences.isColumnFocused();
    const label = isActive ? 'Exit Focus' : 'Focus Column';
    const icon = isActive ? radioButtonOn : radioButtonOff;
    return { name: 'focus', icon, tooltip: label, label, isActive, press: () => this.preferences.onFocusButtonClick() };
  }

  private mute(): Switch {
    const isActive = this.state.isMuted();
    return {
      name: 'mute',
      icon: isActive ? notificationsOffOutline : notificationsOutline,
      tooltip: isActive ? 'Unmute Notifications' : 'Mute Notifications',
      label: isActive ? 'Unmute conversation notifications' : 'Mute conversation notifications',
      isActive,
      press: () => this.preferences.toggleMuteForConversation(),
    };
  }

  private pin(): Switch {
    const isActive = this.state.isChatPinned();
    return {
      name: 'pin',
      icon: isActive ? pin : pinOutline,
      tooltip: isActive ? 'Unpin Chat' : 'Pin Chat',
      label: isActive ? 'Unpin chat' : 'Pin chat',
      isActive,
      press: () => this.preferences.toggleChatPinnedPreference(),
    };
  }

  private close(): Switch {
    return {
      name: 'close',
      icon: closeOutline,
      tooltip: `Close Column (${this.closeShortcut})`,
      label: `Close conversation column (${this.closeShortcut})`,
      press: () => this.preferences.closeThread(),
    };
  }
}
