import { ElementRef } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { Drafts } from '@db/drafts';
import { provideTestDatabase } from '@db/testing/test-database';
import { UploadBatches, WebLinkSender } from '@media';
import { PreferenceDirectory } from '@relay/directory';
import { OutgoingMessages } from '@relay/outgoing/outgoing-messages';
import { Toasts } from '@ui/overlays';
import { ChatThreadState, ChatType, ColumnConversation, MessageHighlights, MessageWindow, Presence } from '../core';
import { ComposerAttachments } from './composer-attachments';
import { ComposerDrafts } from './composer-drafts';
import { ComposerEditor } from './composer-editor';
import { ComposerSession } from './composer-session';
import { ComposerState } from './composer-state';
import { LinkPreview } from './link-preview';
import { MessageSender } from './message-sender';

/** A composer in the chat with Ana, on a computer that can store nothing. */
async function openComposer(whileLoading?: (field: HTMLTextAreaElement) => void) {
  TestBed.configureTestingModule({
    providers: [
      provideTestDatabase(),
      [ChatThreadState, MessageWindow, MessageHighlights, ComposerState, ComposerEditor, LinkPreview, ComposerAttachments],
      [ComposerDrafts, ComposerSession, MessageSender],
      { provide: ElementRef, useValue: new ElementRef(document.createElement('div')) },
      { provide: ColumnConversation, useValue: {} },
      { provide: PreferenceDirectory, useValue: {} },
      { provide: Presence, useValue: { publishTypingStatus: vi.fn() } },
      { provide: UploadBatches, useValue: {} },
      { provide: WebLinkSender, useValue: {} },
      { provide: Toasts, useValue: { presentToast: vi.fn() } },
      { provide: OutgoingMessages, useValue: { sendText: () => Promise.reject(new Error('The disk is full.')) } },
    ],
  });
  const [state, editor, drafts] = [
    TestBed.inject(ChatThreadState),
    TestBed.inject(ComposerEditor),
    TestBed.inject(ComposerDrafts),
  ];
  const switchTo = (id: string) => {
    drafts.save();
    state.shownConversation.set(TestBed.inject(ConversationListModel).addOrUpdate({ id, type: 'oneToOne' }));
    drafts.restore();
  };
  const send = (text: string) => {
    editor.setComposerMarkdownValue(text);
    return TestBed.inject(MessageSender).sendMessage();
  };
  state.chatType.set(ChatType.conversation);
  switchTo('ana');
  whileLoading?.(editor.element.querySelector('textarea')!);
  await vi.dynamicImportSettled();
  return { editor, send, switchTo };
}

it('keeps what was typed before the rich editor had loaded', async () => {
  const { editor } = await openComposer((field) => (field.value = '**Good** '));
  editor.insertTextIntoEditorAtCurrentCursorPos('morning');
  expect([editor.getMarkdownFromHtml(), editor.element.textContent]).toEqual(['**Good** morning', 'Good morning']);
});

describe('a text that cannot be stored', () => {
  it('comes back in its order, before what was written since', async () => {
    const { editor, send } = await openComposer();
    const sends = [send('one'), send('**two**')];
    editor.setComposerMarkdownValue('three');
    await Promise.all(sends);
    expect(editor.getMarkdownFromHtml()).toBe('one\n**two**\nthree');
  });

  it('goes to its own conversation when the column has moved on', async () => {
    const { editor, send, switchTo } = await openComposer();
    const sending = send('for Ana');
    switchTo('ben');
    await sending;
    expect([editor.getMarkdownFromHtml(), TestBed.inject(Drafts).getMsgDraftFromMap('ana').msg]).toEqual(['', 'for Ana']);
  });
});
