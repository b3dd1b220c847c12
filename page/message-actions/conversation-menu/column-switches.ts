import { inject, Injectable } from '@angular/core';
import { ChatThreadInfoList } from '@core/columns';
import type { Conversation } from '@core/conversations/conversation';
import type { RelayJson } from '@core/records';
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
    const isSelfChat = conversation.id === this.users.getCurrentUserLinkId();
    return isSelfChat ? [this.pin(conversation)] : [this.mute(conversation), this.pin(conversation)];
  }

  /** The same for a thread, as long as its root is stored here. */
  ofThread({ messageId, from }: RelayJson, { muted, pinned }: { muted: boolean; pinned: boolean }): Switch[] {
    return [
      {
        name: 'mute',
        icon: muted ? notificationsOffOutline : notificationsOutline,
        tooltip: muted ? 'Unmute Thread' : 'Mute Thread',
        label: muted ? 'Unmute thread notifications' : 'Mute thread notifications',
        isActive: muted,
        isDisabled: !from,
        press: () => this.threadMenu.setPreferences(messageId, { muted: !muted }),
      },
      {
        name: 'pin',
        icon: pinned ? pin : pinOutline,
        tooltip: pinned ? 'Unpin Thread' : 'Pin Thread',
        label: pinned ? 'Unpin thread' : 'Pin thread',
        isActive: pinned,
        isDisabled: !from,
        press: () => this.threadMenu.setPreferences(messageId, { pinned: !pinned }),
      },
    ];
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

  private mute(conversation: Conversation): Switch {
    const isActive = !!conversation.muted;
    return {
      name: 'mute',
      icon: isActive ? notificationsOffOutline : notificationsOutline,
      tooltip: isActive ? 'Unmute Notifications' : 'Mute Notifications',
      label: isActive ? 'Unmute conversation notifications' : 'Mute conversation notifications',
      isActive,
      press: () => this.conversationMenu.setPreferences(conversation, { muted: !isActive }),
    };
  }

  private pin(conversation: Conversation): Switch {
    const isActive = !!conversation.pinned;
    return {
      name: 'pin',
      icon: isActive ? pin : pinOutline,
      tooltip: isActive ? 'Unpin Chat' : 'Pin Chat',
      label: isActive ? 'Unpin chat' : 'Pin chat',
      isActive,
      press: () => this.conversationMenu.setPreferences(conversation, { pinned: !isActive }),
    };
  }
}
