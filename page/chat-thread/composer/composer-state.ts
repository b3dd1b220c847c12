import { computed, inject, Injectable, signal } from '@angular/core';
import { isMedia } from '@core/files/file-kinds';
import { MessageContentType, type RelayJson } from '@core/records';
import { Drafts } from '@db/drafts';
import { DragForwardService } from '@message-actions/drag-forward';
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
  private readonly drafts = inject(Drafts);
  private readonly dragSession = inject(DragForwardService).session;

  // Written by `ComposerEditor`.
  /** The formats at the caret. */
  readonly activeFormats = signal<readonly TextFormat[]>([], { equal: (a, b) => a.join() === b.join() });
  readonly mentionSuggestions = signal<MentionSuggestions | null>(null);

  /** All that was begun here. It is kept by conversation, so it waits over a switch and a restart as it is. */
  readonly draft = computed(() => this.drafts.getMsgDraftFromMap(this.state.getThreadId() ?? ''));
  readonly replyWindowData = computed<ReplyWindowData | null>(
    () => {
      const { edit, quoted } = this.draft();
      if (edit) return { msgPayload: edit.message, isEditing: true };
      return quoted && { msgPayload: quoted, isEditing: false };
    },
    { equal: (a, b) => a?.msgPayload === b?.msgPayload && a?.isEditing === b?.isEditing },
  );
  readonly isEditing = computed(() => !!this.draft().edit);
  /** "Note" while what is written becomes an attachment of the thread. */
  readonly mediaAttachmentLayout = computed(() => this.draft().layout);
  private readonly attached = computed(() => (this.isEditing() ? this.draft().edit?.replacement : this.draft()));
  readonly draftFiles = computed(() => this.attached()?.files ?? []);
  readonly composerActualSizeAll = computed(() => !!this.attached()?.isActualSize);
  /** The message under edit, as long as it has a file and keeps it. */
  readonly keptAttachment = computed(() => {
    const { edit } = this.draft();
    return edit && !edit.replacement && carriesFile(edit.message) ? edit.message : null;
  });
  readonly hasAttachments = computed(() => this.draftFiles().length > 0 || !!this.keptAttachment());
  /** Messages are being ticked or dragged, and the composer waits. */
  readonly isSuspended = computed(() => this.state.dragForwardMultiSelectActive() || !!this.dragSession());
  /** As long as it is false, what was begun waits out of sight. */
  readonly canWrite = computed(
    () => !this.state.facts().isCutOff && !this.state.isRestrictedGroup() && !this.state.isFetchingUserDetails(),
  );
  /** The keyboard is meant for it. */
  readonly isActive = computed(() => !this.state.isCurrentColumnDisabled() && this.canWrite() && !this.isSuspended());
}

function carriesFile({ contentType }: RelayJson): boolean {
  return isMedia(contentType) && contentType !== MessageContentType.webLink;
}
