import { computed, inject, Injectable, signal } from '@angular/core';
import type { RelayJson } from '@core/records';
import type { MentionSuggestions, TextFormat } from '@ui/editor/editor-host';
import { ChatThreadState } from '../core';

/** The message that is being answered or edited. */
export interface ReplyWindowData {
  msgPayload: RelayJson;
  isEditing: boolean;
}

/** What the features and views of one composer share. */
@Injectable()
export class ComposerState {
  private readonly state = inject(ChatThreadState);

  // Written by `ComposerEditor`.
  /** The formats at the caret. */
  readonly activeFormats = signal<readonly TextFormat[]>([], { equal: (a, b) => a.join() === b.join() });
  readonly mentionSuggestions = signal<MentionSuggestions | null>(null);

  // Written by `ComposerSession`.
  readonly replyWindowData = signal<ReplyWindowData | null>(null);

  readonly isEditing = computed(() => !!this.replyWindowData()?.isEditing);
  /** The user was shut out, or has shut the peer out: what was begun is given up. */
  readonly isShutOut = computed(() => this.state.hasLeftGroup() || this.state.isRestrictedGroup() || this.state.isBlocked());
  readonly canWrite = computed(
    () => !this.isShutOut() && !this.state.isFetchingUserDetails() && !this.state.isUserAlreadyDeleted(),
  );
}
