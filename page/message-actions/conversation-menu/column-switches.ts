import { inject, Injectable } from '@angular/core';
import { ChatThreadInfoList } from '@core/columns';
import type { Conversation } from '@core/conversations/conversation';
import { DataShareService } from '@core/state/data-share.service';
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

/** Makes the switches of a column's top edge. What they depend on is tracked as a signal. */
@Injectable({ providedIn: 'root' })
export class ColumnSwitches {
  private readonly columns = inject(ChatThreadInfoList);
  private readonly conversationMenu = inject(ConversationMenu);
  private readonly dataShareService = inject(DataShareService);

  /** Freeze and focus, which only the split view has. */
  ofLayout(key: string): Switch[] {
    if (!this.columns.isActivateMultipleThread()) return [];
    return this.columns.isFocusModeActive() ? [this.focus(key)] : [this.freeze(key), this.focus(key)];
  }

  /** Mute and pin. They change only once the back end has confirmed them. */
  ofConversation(conversation: Conversation): Switch[] {
    const isSelfChat = conversation.id === this.dataShareService.getCurrentUserLinkId();
    return isSelfChat ? [this.pin(conversation)] : [this.mute(conversation), this.pin(conversation)];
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
