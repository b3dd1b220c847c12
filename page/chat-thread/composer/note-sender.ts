import { inject, Injectable } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import { LoggerService } from '@core/logging/logger.service';
import { MessageLayout, type RelayJson } from '@core/records';
import { UploadBatches } from '@media';
import { Drafts } from '@db/drafts';
import { MessageForwardService } from '@message-actions/forwarding';
import { NoteFloatShellService, type NotesModalSaveData } from '@notes';
import { OutgoingMessages, type TextOptions } from '@relay/outgoing/outgoing-messages';
import { KeyboardOwner } from '@ui/keyboard';
import { Toasts } from '@ui/overlays';
import { Subject } from 'rxjs';
import { ChatThreadState } from '../core';
import { ComposerSession } from './composer-session';
import { ComposerState } from './composer-state';

const NOT_SAVED = 'Could not save the note';
const RETRY_OFFER_MS = 15_000;

/** Lets the person write a note, and posts it with what is attached to it. */
@Injectable()
export class NoteSender {
  private readonly state = inject(ChatThreadState);
  private readonly composer = inject(ComposerState);
  private readonly session = inject(ComposerSession);
  private readonly noteWindow = inject(NoteFloatShellService);
  private readonly drafts = inject(Drafts);
  private readonly outgoing = inject(OutgoingMessages);
  private readonly forwardService = inject(MessageForwardService);
  private readonly uploads = inject(UploadBatches);
  private readonly keyboard = inject(KeyboardOwner);
  private readonly toasts = inject(Toasts);
  private readonly loggerService = inject(LoggerService);

  /** The person has saved a note that goes to another chat than this one. */
  readonly savedFor$ = new Subject<Conversation>();
  /** A new note was stored, wherever that was, and the person still waits for it. */
  readonly posted$ = new Subject<RelayJson>();

  /** A blank note goes where the composer writes; one made from a message, or for another conversation, into the main line. */
  async writeNote(source?: RelayJson): Promise<void> {
    const [conversation, isCurrent] = [this.state.currentSelectedConversation(), this.state.sameSwitch()];
    const here = { threadRoot: this.state.currentThreadRootMessage(), layout: this.composer.mediaAttachmentLayout() };
    const draftId = source?.messageId ?? this.state.getThreadId() ?? '';
    // Whoever writes on in a note that was not saved would lose that by "Try again".
    this.toasts.dismiss(NOT_SAVED);
    const written = await this.noteWindow.open(conversation, draftId, source);
    if (!written) return;
    const staysHere = !source && written.noteInConversation.id === conversation.id;
    if (staysHere && isCurrent()) this.session.resetMediaAttachmentLayout();
    await this.newNoteHandler(written, draftId, source, staysHere ? here : {});
  }

  private async newNoteHandler(
    written: NotesModalSaveData,
    draftId: string,
    source: RelayJson | undefined,
    place: TextOptions,
  ): Promise<void> {
    const mayLead = this.keyboard.claim();
    const { noteInConversation } = written;
    // Its files may take a while, and what is written meanwhile is meant for those who get the note.
    if ((place.threadRoot?.messageId ?? noteInConversation.id) !== this.state.getThreadId())
      this.savedFor$.next(noteInConversation);
    const { note: draft } = this.drafts.getMsgDraftFromMap(draftId);
    const sending = this.send(written, draftId, source, place);
    this.drafts.setDraft(draftId, { note: null }, sending);
    try {
      const note = await sending;
      if (mayLead()) this.posted$.next(note);
    } catch (error) {
      // Another that was begun meanwhile keeps its place, and this one comes up after it.
      const isOrphan = !!this.drafts.getMsgDraftFromMap(draftId).note;
      const keptId = isOrphan ? crypto.randomUUID() : draftId;
      this.drafts.setDraft(keptId, { note: draft && { ...draft, isOrphan: isOrphan || draft.isOrphan } });
      this.loggerService.error('ChatThread: error in saving message in message db', error);
      const retry = { label: 'Try again', run: () => void this.newNoteHandler(written, keptId, source, place) };
      this.toasts.presentToast(NOT_SAVED, RETRY_OFFER_MS, retry);
    }
  }

  /** Together with what is attached to it. */
  private async send(
    { noteContentJson, noteInConversation: conversation, attachmentFiles }: NotesModalSaveData,
    draftId: string,
    source: RelayJson | undefined,
    place: TextOptions,
  ): Promise<RelayJson> {
    const layout = MessageLayout.note;
    const note = await this.outgoing.draftNote(conversation, noteContentJson, place);
    const copying = source && this.forwardService.copiesOf([source], conversation, { thread: note, layout });
    const copies = await copying?.catch(() => this.toasts.presentToast('Could not attach the message to the note'));
    const options = { threadRoot: note, layout, isActualSize: true, before: [note, ...(copies ?? [])], draftId };
    return (await this.uploads.send(conversation, attachmentFiles, options))[0];
  }
}
