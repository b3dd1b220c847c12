import { ChangeDetectionStrategy, Component, computed, ElementRef, inject, input, linkedSignal, viewChild } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { formatBytes } from '@core/messages/content-json';
import { newNoteContent, type NoteContentJson, type RelayJson, withNoteChange } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { UserState } from '@core/state/user-state';
import { ThemeService } from '@core/theme/theme.service';
import { type DraftNote, Drafts } from '@db/drafts';
import { ContactListComponent, type ContactPick, TeamChip } from '@groups';
import { FileTile, MediaViewer } from '@media';
import { MessageForwardService } from '@message-actions/forwarding';
import { Avatar } from '@ui/avatar';
import { IconButton } from '@ui/icon-button';
import { GivenFiles } from '@ui/editor/given-files';
import { Icon } from '@ui/icon';
import { OverlayHandle, Overlays } from '@ui/overlays';
import { Wallpaper } from '@ui/tone-overlay/wallpaper';
import { Tooltip } from '@ui/tooltip';
import { attachOutline, chevronDownOutline, closeOutline } from 'ionicons/icons';
import { auditTime, fromEvent } from 'rxjs';
import { NoteRow } from '../form/note-row';
import { NotesPreviewEditComponent } from '../form/notes-preview-edit.component';
import type { NotesModalSaveData } from './note-float-shell.service';
import { SourceMessage } from './source-message';

/** Who types without a pause loses no more than this when the program is killed. */
const SAVE_INTERVAL_MS = 1000;

/** The window in which a new note is written. It keeps that as a draft, and "Save" closes it with what was written. */
@Component({
  selector: 'app-notes-modal',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar, FileTile, Icon, NoteRow, NotesPreviewEditComponent, SourceMessage, TeamChip, Tooltip, Wallpaper, IconButton],
  host: {
    class: 'vm-dialog',
    'data-file-drop-zone': 'true',
    '(drop)': 'attachFiles(givenFiles.take($event))',
  },
  templateUrl: './notes-modal.component.html',
  styleUrl: './notes-modal.component.css',
})
export class NotesModalComponent {
  readonly conversation = input.required<Conversation>();
  readonly draftId = input.required<string>();
  /** The message that the note is made from. */
  readonly srcMessage = input<RelayJson>();

  protected readonly overlay = inject<OverlayHandle<NotesModalSaveData>>(OverlayHandle);
  protected readonly themeService = inject(ThemeService);
  protected readonly viewer = inject(MediaViewer);
  protected readonly givenFiles = inject(GivenFiles);
  private readonly overlays = inject(Overlays);
  private readonly conversations = inject(ConversationListModel);
  private readonly forwardService = inject(MessageForwardService);
  private readonly drafts = inject(Drafts);
  private readonly ownLinkId = inject(UserState).getCurrentUserLinkId();
  private readonly form = viewChild.required(NotesPreviewEditComponent);

  protected readonly icons = { attachOutline, chevronDownOutline, closeOutline };
  protected readonly formatBytes = formatBytes;
  private readonly blank = newNoteContent(this.ownLinkId);
  private readonly note = computed<DraftNote>(
    () =>
      this.drafts.getMsgDraftFromMap(this.draftId()).note ?? {
        content: this.blank,
        conversationId: this.conversation().id,
        files: [],
        isOrphan: this.srcMessage() !== this.shownSource(),
      },
  );
  protected readonly noteContentJson = computed(() => this.note().content);
  protected readonly attachmentFiles = computed(() => this.note().files);
  protected readonly currentSelectedConversation = computed(
    () => this.conversations.getConversationById(this.note().conversationId) ?? this.conversation(),
  );
  protected readonly shownSource = linkedSignal(() => this.srcMessage());
  protected readonly attachmentCount = computed(() => this.attachmentFiles().length + (this.shownSource() ? 1 : 0));
  protected readonly canPost = computed(() => {
    const target = this.currentSelectedConversation();
    // A blank note goes into the thread that it was begun in, and threads are open to all.
    const isForThread = !this.srcMessage() && target.id === this.conversation().id && this.draftId() !== target.id;
    return this.forwardService.isAllowForwadingMessage(target, isForThread ? this.draftId() : null);
  });

  constructor() {
    inject(DataShareService)
      .singleMessageDelete$.pipe(takeUntilDestroyed())
      .subscribe((messageId) => this.shownSource.update((source) => (source?.messageId === messageId ? undefined : source)));
    // Before the editor, which would paste the files' names.
    const { nativeElement } = inject<ElementRef<HTMLElement>>(ElementRef);
    nativeElement.addEventListener('paste', (event) => this.attachFiles(this.givenFiles.take(event)), { capture: true });
    fromEvent(nativeElement, 'input')
      .pipe(auditTime(SAVE_INTERVAL_MS), takeUntilDestroyed())
      .subscribe(() => this.form().reportTexts());
  }

  protected saveNote(): void {
    this.form().reportAll();
    const written = {
      noteContentJson: this.noteContentJson(),
      attachmentFiles: this.attachmentFiles(),
      noteInConversation: this.currentSelectedConversation(),
    };
    void this.overlay.dismiss(written, 'save');
  }

  protected change(change: Partial<NoteContentJson>): void {
    this.keep({ content: withNoteChange(this.noteContentJson(), change) });
  }

  /** The people of one conversation don't come along to another. */
  protected async openNewChatModal(): Promise<void> {
    const { data } = await this.overlays.open<ContactPick>(ContactListComponent, { ariaLabel: 'Create in' }).didDismiss;
    if (!data || data.conversation.id === this.currentSelectedConversation().id) return;
    const people = { followers: [this.ownLinkId], assignedTo: undefined };
    this.keep({
      conversationId: this.conversations.getOrBegin(data.conversation).id,
      content: withNoteChange(this.noteContentJson(), people),
    });
  }

  protected attachFiles(files: ArrayLike<File> | null): void {
    if (files?.length) this.keep({ files: [...this.attachmentFiles(), ...Array.from(files)] });
  }

  protected removeAttachment(file: File): void {
    this.keep({ files: this.attachmentFiles().filter((other) => other !== file) });
  }

  private keep(changes: Partial<DraftNote>): void {
    this.drafts.setDraft(this.draftId(), { note: { ...this.note(), ...changes } });
  }
}
