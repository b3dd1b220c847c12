import { computed, inject, Injectable } from '@angular/core';
import { callOutline, planetOutline, videocamOutline } from 'ionicons/icons';
import { ChatThreadInfoList } from '@core/columns';
import { ShellBridge } from '@core/shell/shell-bridge';
import { CallStart } from '@groups';
import type { MenuItem } from '@ui/overlays';
import { ChatThreadState, ColumnConversation } from '../core';

/** Which calls a column's header offers, as buttons or in its menu. */
@Injectable()
export class HeaderCalls {
  private readonly state = inject(ChatThreadState);
  private readonly conversation = inject(ColumnConversation);
  private readonly callStart = inject(CallStart);

  /** Columns side by side have room for the audio call only; their menu offers the rest. */
  private readonly isNarrow = inject(ChatThreadInfoList).isActivateMultipleThread;
  /** A browser has no calls program to ask. */
  private readonly canCall = inject(ShellBridge).isInShell;
  private readonly isQuovan = computed(() => this.state.isGroup() && !!this.state.shownConversation()?.worldId);

  readonly showsAudioCall = computed(() => this.canCall && (this.isNarrow() || !this.state.isRestrictedGroup()));
  readonly showsVideoCall = computed(() => this.canCall && !this.isNarrow());
  readonly showsWorld = computed(() => this.isQuovan() && !this.isNarrow());
  readonly disableCallButton = computed(() => this.state.isSelfChat() || this.state.isBlocked() || this.state.hasLeftGroup());

  menuEntries(): MenuItem<() => unknown>[] {
    if (!this.canCall || !this.isNarrow()) return [];
    const mayCall = !this.disableCallButton();
    const entries = [
      mayCall &&
        !this.state.isRestrictedGroup() && { label: 'Audio Call', icon: callOutline, value: () => this.onPhoneCallV2(false) },
      mayCall && { label: 'Video Call', icon: videocamOutline, value: () => this.onPhoneCallV2(true) },
      this.isQuovan() && { label: 'Metaverse', icon: planetOutline, value: () => this.onMetaVerseInit() },
    ];
    return entries.filter((entry) => !!entry);
  }

  onPhoneCallV2(isVideo: boolean): Promise<void> {
    return this.callStart.onPhoneCallV2(this.state.currentSelectedConversation(), this.conversation.optionList, isVideo);
  }

  onMetaVerseInit(): void {
    this.callStart.onMetaVerseInit(this.state.currentSelectedConversation());
  }
}
