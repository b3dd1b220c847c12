import { TestBed } from '@angular/core/testing';
import { newNoteContent } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { DbOperationService } from './db-operation.service';
import { Drafts } from './drafts';
import { testMessage } from './testing/rows';
import { provideTestDatabase, TestDatabase } from './testing/test-database';

function start(indexedDB?: IDBFactory): Drafts {
  TestBed.resetTestingModule().configureTestingModule({ providers: [provideTestDatabase(indexedDB)] });
  return TestBed.inject(Drafts);
}

it('keeps begun texts, answers, edits and notes over a restart, without their files, and nothing after a logout', async () => {
  let drafts = start();
  const [quoted, message] = [testMessage(1), testMessage(2)];
  const files = { files: [new File([], 'a')], isActualSize: true };
  drafts.setDraft('ben', { msg: 'yes, that o', ...files });
  drafts.setDraft('ben', { quoted });
  drafts.setDraft('cleo', { msg: 'sent' });
  drafts.setDraft('crew', { ended: ['Hi all', 'Rowing is on'], msg: 'On Sun' });
  drafts.setDraft('cleo', { msg: '' });
  drafts.setDraft('thread', { edit: { message, text: 'sooner', replacement: files } });
  const note = { content: newNoteContent('ana'), conversationId: 'ben' };
  drafts.setDraft('message', { note: { ...note, files: files.files } });
  const draftsInStore = () => TestBed.inject(DbOperationService).draftTable.getAllDrafts();
  expect((await draftsInStore()).map(({ id }) => id)).toEqual(['ben', 'crew', 'message', 'thread']);

  drafts = start(TestBed.inject(TestDatabase).indexedDB);
  await drafts.load();
  expect(drafts.getMsgDraftFromMap('ben')).toMatchObject({ msg: 'yes, that o', quoted, files: [] });
  expect(drafts.getMsgDraftFromMap('crew').msg).toBe('Hi all\nRowing is on\nOn Sun');
  expect(drafts.getMsgDraftFromMap('thread').edit).toEqual({ message, text: 'sooner', replacement: null });
  expect(drafts.getMsgDraftFromMap('message').note).toEqual({ ...note, files: [] });

  drafts.setDraft('m003', { msg: 'and me', noteTexts: { details: 'The gate code' } });
  drafts.setDraft('dov', { msg: 'begun before', edit: { message: testMessage(4), text: 'The gate code', replacement: null } });
  drafts.forgetMessages([quoted.messageId, 'message', 'm003', testMessage(4).messageId]);
  expect(await draftsInStore()).toEqual([
    expect.objectContaining({ id: 'ben', msg: 'yes, that o', quoted: null }),
    expect.objectContaining({ id: 'crew' }),
    expect.objectContaining({ id: 'dov', msg: 'begun before', edit: null }),
    expect.objectContaining({ id: 'm003', msg: 'and me', noteTexts: null }),
    expect.objectContaining({ id: 'message', note: { ...note, isOrphan: true } }),
    expect.objectContaining({ id: 'thread' }),
  ]);

  TestBed.inject(DataShareService).init();
  expect(drafts.getMsgDraftFromMap('ben').msg).toBe('');
});
