import { TestBed } from '@angular/core/testing';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { newNoteContent } from '@core/records';
import { type DraftNote, Drafts } from '@db/drafts';
import { provideTestDatabase } from '@db/testing/test-database';
import { UploadBatches } from '@media';
import { MessageForwardService } from '@message-actions/forwarding';
import { NoteFloatShellService } from '@notes';
import { OutgoingMessages } from '@relay/outgoing/outgoing-messages';
import { Toasts } from '@ui/overlays';
import { ChatThreadState, ChatType } from '../core';
import { ComposerSession } from './composer-session';
import { ComposerState } from './composer-state';
import { NoteSender } from './note-sender';

it('keeps a note that could not be saved, and another that was begun meanwhile', async () => {
  const toasts = { presentToast: vi.fn(), dismiss: vi.fn() };
  let fail!: (reason: Error) => void;
  const saving = new Promise<never>((_, reject) => (fail = reject));
  const window = { open: vi.fn() };
  TestBed.configureTestingModule({
    providers: [
      provideTestDatabase(),
      [ChatThreadState, ComposerState, NoteSender],
      { provide: ComposerSession, useValue: { resetMediaAttachmentLayout: vi.fn() } },
      { provide: NoteFloatShellService, useValue: window },
      { provide: MessageForwardService, useValue: {} },
      { provide: UploadBatches, useValue: {} },
      { provide: Toasts, useValue: toasts },
      { provide: OutgoingMessages, useValue: { draftNote: () => saving } },
    ],
  });
  const conversation = TestBed.inject(ConversationListModel).addOrUpdate({ id: 'ana', type: 'oneToOne' });
  const state = TestBed.inject(ChatThreadState);
  state.chatType.set(ChatType.conversation);
  state.shownConversation.set(conversation);
  const drafts = TestBed.inject(Drafts);
  const begin = (title: string) => {
    const content = { ...newNoteContent('me'), title };
    const note: DraftNote = { content, conversationId: 'ana', files: [], isOrphan: false };
    drafts.setDraft('ana', { note });
    return { noteContentJson: content, attachmentFiles: [], noteInConversation: conversation };
  };
  const titles = () => [...drafts.all().values()].flatMap(({ note }) => (note ? [note.content.title] : []));

  window.open.mockImplementation(() => Promise.resolve(begin('First')));
  const writing = TestBed.inject(NoteSender).writeNote();
  await vi.waitFor(() => expect(titles()).toEqual([]));
  begin('Second');
  fail(new Error('The disk is full.'));
  await writing;
  expect(titles()).toEqual(['Second', 'First']);

  const [[, , retry]] = toasts.presentToast.mock.calls as [string, number, { run: () => void }][];
  retry.run();
  expect(titles()).toEqual(['Second']);
});
