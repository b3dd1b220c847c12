import { TestBed } from '@angular/core/testing';
import { createMessageStatusRecord, MessageStatus, PendingTaskQuery } from '@core/records';
import { setLastAppCloseTime } from '@core/device/stored-keys';
import { testMessage } from '@db/testing/rows';
import { TestDatabase } from '@db/testing/test-database';
import { AccountDialogs } from '../dialogs/account-dialogs.service';
import { setUpDirectory } from '../testing/test-directory';
import { Resynchronisation } from './resynchronisation.service';

it.each([
  ['nothing was lost', false, true, ['sent', 'unsent']],
  ['the user declines', true, false, ['sent', 'unsent']],
  ['the user agrees', true, true, ['unsent']],
  ['the device was away for longer than the relay keeps messages', false, true, ['unsent'], 1],
])('keeps the right messages when %s', async (_, hasMissedMessages, agrees, kept, lastUse = Date.now()) => {
  setLastAppCloseTime(lastUse);
  const { db } = setUpDirectory();
  for (const messageId of ['sent', 'unsent']) {
    await db.messageTable.save(testMessage(1, { messageId, rootThreadTitle: 'Plan' }));
    await db.messageStatusTable.save(createMessageStatusRecord(messageId, 'ana', MessageStatus.pending, 'ben', 1));
  }
  await db.messageTable.save(testMessage(2, { messageId: 'upload', uploadStatus: 'failed' }));
  const task = { id: 'unsent_ben', encrypted: true, threadInfo: { id: 'ben' } };
  await db.pendingTaskTable.save({ ...task, query: PendingTaskQuery.pendingMsgPublish });
  await db.versionTable.noteHoldings({ hasContacts: true, hasConversations: true, hasGroups: true, hasMissedMessages });
  vi.spyOn(TestBed.inject(AccountDialogs), 'confirm').mockResolvedValue(agrees);

  const resynchronisation = TestBed.inject(Resynchronisation);
  for (let start = 0; start < 2; start++) {
    await resynchronisation.carryOut();
    await resynchronisation.offer();
  }

  const statuses = await Promise.all(['sent_ana', 'unsent_ana'].map((id) => db.messageStatusTable.getById(id)));
  expect((await db.messageTable.getAllMessages()).map(({ messageId }) => messageId).sort()).toEqual([...kept, 'upload']);
  expect(statuses.flatMap((row) => row?.messageId ?? [])).toEqual(kept);
  expect((await db.threadTable.findAllThreads())?.res.map(({ id }) => id).sort()).toEqual(kept);
  expect(await db.pendingTaskTable.getAllPendingTask()).toMatchObject([task]);
  const isWhole = kept.includes('sent');
  expect(db.holdings()).toMatchObject({
    ...{ hasContacts: lastUse > 1, hasConversations: isWhole, hasGroups: isWhole },
    hasMissedMessages: hasMissedMessages && !agrees,
  });
});

it('drops all or nothing when the disk is full, and keeps what waits for its upload and what drafts are about', async () => {
  const { messageTable, draftTable, versionTable, conversationTable } = setUpDirectory().db;
  for (const messageId of ['old', 'answered', 'edited']) await messageTable.save(testMessage(1, { messageId }));
  await messageTable.save(testMessage(2, { messageId: 'upload', uploadStatus: 'failed' }));
  await conversationTable.save({ id: 'ben' });
  const [quoted, edited] = ['answered', 'edited'].map((messageId) => testMessage(1, { messageId }));
  await draftTable.save({ id: 'ben', msg: 'Because', quoted, edit: { message: edited, text: 'Better' } });
  await versionTable.noteHoldings({ isHistoryUnwanted: true });
  const [database, resynchronisation] = [TestBed.inject(TestDatabase), TestBed.inject(Resynchronisation)];
  database.failsWhen = ({ operationType }) => operationType === 'beginAnew';
  await expect(resynchronisation.carryOut()).rejects.toThrow();
  expect(await conversationTable.getAllConversation()).toHaveLength(1);

  database.failsWhen = () => false;
  await resynchronisation.carryOut();
  const kept = (await messageTable.getAllMessages()).map(({ messageId, hasGapAfter }) => [messageId, !!hasGapAfter]);
  expect(kept).toEqual([
    ['answered', true],
    ['edited', true],
    ['upload', false],
  ]);
});

it('has names and settings asked for anew after an absence of weeks, also when a message came in at its end', async () => {
  const { db } = setUpDirectory();
  const ben = { id: 'ben', type: 'oneToOne', awaitsPreferences: false } as const;
  await db.versionTable.noteHoldings({ hasContacts: true });
  await db.conversationTable.save(ben);
  await TestBed.inject(Resynchronisation).noteMissedMessages();
  await db.conversationTable.save(ben);
  await TestBed.inject(Resynchronisation).carryOut();
  expect(db.holdings().hasContacts).toBe(false);
  expect(await db.conversationTable.getById('ben')).toMatchObject({ awaitsPreferences: true });
});

it('does not ask again about an absence that was made good, though a crash has brought its entry back', async () => {
  const { db } = setUpDirectory();
  await db.versionTable.noteHoldings({ isHistoryUnwanted: true });
  const resynchronisation = TestBed.inject(Resynchronisation);
  await resynchronisation.carryOut();
  setLastAppCloseTime(1);
  await resynchronisation.carryOut();
  expect(db.holdings().hasMissedMessages).toBe(false);
});
