import { computed, inject, Injectable } from '@angular/core';
import { ChatThreadInfoList } from '@core/columns';
import type { Preferences } from '@core/records';
import { ConversationMenu } from '@message-actions/index';
import { ChatThreadState } from '../core';

/** The switches at a column's top edge. Mute and pin change only once the back end has confirmed them. */
@Injectable()
export class ColumnPreferences {
  private readonly state = inject(ChatThreadState);
  private readonly columns = inject(ChatThreadInfoList);
  private readonly conversationMenu = inject(ConversationMenu);

  readonly isSplitView = computed(() => this.columns.isActivateMultipleThread());
  /** Frozen: opening another conversation never takes this column's place. */
  readonly isPinned = computed(() => this.columns.isPinnedById(this.state.getColumnFocusId()));
  readonly isEnableToPinned = computed(() => this.isPinned() || this.columns.isEnableToPinned());
  readonly isFocusModeActive = computed(() => this.columns.isFocusModeActive());
  readonly isColumnFocused = computed(() => this.columns.isColumnFocused(this.state.getColumnFocusId()));

  toggleMuteForConversation(): Promise<void> {
    return this.setPreference({ muted: !this.state.isMuted() });
  }

  toggleChatPinnedPreference(): Promise<void> {
    return this.setPreference({ pinned: !this.state.isChatPinned() });
  }

  pinInMultithreadList(): void {
    this.columns.togglePin(this.state.getColumnFocusId());
  }

  onFocusButtonClick(): void {
    if (this.isColumnFocused()) this.columns.exitFocusMode();
    else this.columns.focusOn(this.state.getColumnFocusId());
  }

  closeThread(): void {
    this.columns.remove(this.state.getColumnFocusId());
  }

  private setPreference(preferences: Preferences): Promise<void> {
    return this.conversationMenu.setPreferences(this.state.currentSelectedConversation(), preferences);
  }
}
