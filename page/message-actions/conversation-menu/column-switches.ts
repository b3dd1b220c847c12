import { inject, Injectable } from '@angular/core';
import { ChatThreadInfoList } from '@core/columns';
import type { Conversation } from '@core/conversations/conversation';
import type { Preferences, RelayJson } from '@core/records';
import { UserState } from '@core/state/user-state';
import type { Switch } from '@ui/switch-strip';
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
import { ConversationMenu } from './conversation-menu';
import { ThreadMenu } from './thread-menu';

/** Makes the switches of a column's top edge. What they depend on is tracked as a signal. */
@Injectable({ providedIn: 'root' })
export class ColumnSwitches {
  private readonly columns = inject(ChatThreadInfoList);
  private readonly conversationMenu = inject(ConversationMenu);
  private readonly threadMenu = inject(ThreadMenu);
  private readonly users = inject(UserState);

  /** Freeze and focus, which only the split view has. */
  ofLayout(key: string): Switch[] {
    if (!this.columns.isActivateMultipleThread()) return [];
    return this.columns.isFocusModeActive() ? [this.focus(key)] : [this.freeze(key), this.focus(key)];
  }

  /** Mute and pin. They change only once the back end has confirmed them. */
  ofConversation(conversation: Conversation): Switch[] {
    const set = (preferences: Preferences) => this.conversationMenu.setPreferences(conversation, preferences);
    const pinning = pinSwitch('Chat', !!conversation.pinned, set);
    if (conversation.id === this.users.getCurrentUserLinkId()) return [pinning];
    return [muteSwitch('Notifications', 'conversation notifications', !!conversation.muted, set), pinning];
  }

  /** The same for a thread, as long as its root is stored here. */
  ofThread({ messageId, from }: RelayJson, { muted, pinned }: { muted: boolean; pinned: boolean }): Switch[] {
    const set = (preferences: Preferences) => this.threadMenu.setPreferences(messageId, preferences);
    const switches = [muteSwitch('Thread', 'thread notifications', muted, set), pinSwitch('Thread', pinned, set)];
    return switches.map((each) => ({ ...each, isDisabled: !from }));
  }

  close(key: string, label: string, tooltip = 'Close Column'): Switch {
    return { name: 'close', icon: closeOutline, tooltip, label, press: () => this.columns.remove(key) };
  }

  private freeze(key: string): Switch {
    const isActive = this.columns.isPinnedById(key);
    return {
      name: 'freeze',
      icon: isActive ? snow : snowOutline,
      tooltip: isActive ? 'Frozen Column' : 'Freeze Column',
      label: isActive ? 'Frozen column' : 'Freeze column',
      isActive,
      isDisabled: !isActive && !this.columns.isEnableToPinned(),
      press: () => this.columns.togglePin(key),
    };
  }

  private focus(key: string): Switch {
    const isActive = this.columns.isColumnFocused(key);
    const label = isActive ? 'Exit Focus' : 'Focus Column';
    const press = () => (isActive ? this.columns.exitFocusMode() : this.columns.focusOn(key));
    return { name: 'focus', icon: isActive ? radioButtonOn : radioButtonOff, tooltip: label, label, isActive, press };
  }
}

type SetPreferences = (preferences: Preferences) => unknown;

function muteSwitch(what: string, fullName: string, isActive: boolean, set: SetPreferences): Switch {
  const verb = isActive ? 'Unmute' : 'Mute';
  return {
    name: 'mute',
    icon: isActive ? notificationsOffOutline : notificationsOutline,
    tooltip: `${verb} ${what}`,
    label: `${verb} ${fullName}`,
    isActive,
    press: () => set({ muted: !isActive }),
  };
}

function pinSwitch(what: string, isActive: boolean, set: SetPreferences): Switch {
  const verb = isActive ? 'Unpin' : 'Pin';
  return {
    name: 'pin',
    icon: isActive ? pin : pinOutline,
    tooltip: `${verb} ${what}`,
    label: `${verb} ${what.toLowerCase()}`,
    isActive,
    press: () => set({ pinned: !isActive }),
  };
}
