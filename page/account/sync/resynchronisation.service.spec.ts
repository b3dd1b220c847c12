import { TestBed } from '@angular/core/testing';
import { createMessageStatusRecord, MessageStatus, PendingTaskQuery } from '@core/records';
import {
  getConversationStoreCompleted,
  setConversationStoreCompleted,
  setHistoryUnwanted,
  setLastAppCloseTime,
} from '@core/device/stored-keys';
import { testMessage } from '@db/testing/rows';
import { TestDatabase } from '@db/testing/test-database';
import { AccountDialogs } from '../dialogs/account-dialogs.service';
import { setUpDirectory } from '../testing/test-directory';
import { Resynchronisation } from './resynchronisation.service';

it.each([
  ['nothing was lost', '0', true, ['sent', 'unsent']],
  ['the user declines', '2', false, ['sent', 'unsent']],
  ['the user agrees', '2', true, ['unsent']],
  ['the device was away for longer than the relay keeps messages', '0', true, ['unsent'], 1],
])('keeps the right messages when %s', async (_, lost, agrees, kept, lastUse = Date.now()) => {
  setLastAppCloseTime(lastUse);
  const { db } = setUpDirectory();
  for (const messageId of ['sent', 'unsent']) {
    await db.messageTable.save(testMessage(1, { messageId }));
    await db.messageStatusTable.save(createMessageStatusRecord(messageId, 'ana', MessageStatus.pending, 'ben', 1));
  }
  await db.messageTable.save(testMessage(2, { messageId: 'upload', uploadStatus: 'failed' }));
  const task = { id: 'unsent_ben', encrypted: true, threadInfo: { id: 'ben' }, deleteChat: false };
  await db.pendingTaskTable.save({ ...task, query: PendingTaskQuery.pendingMsgPublish });
  setConversationStoreCompleted(true);
  localStorage.setItem('unprocessed_messages', lost);
  vi.spyOn(TestBed.inject(AccountDialogs), 'confirm').mockResolvedValue(agrees);

  const resynchronisation = TestBed.inject(Resynchronisation);
  for (let start = 0; start < 2; start++) {
    await resynchronisation.carryOut();
    await resynchronisation.offer();
  }

  const statuses = await Promise.all(['sent_ana', 'unsent_ana'].map((id) => db.messageStatusTable.getById(id)));
  expect((await db.messageTable.getAllMessages()).map(({ messageId }) => messageId).sort()).toEqual([...kept, 'upload']);
  expect(statuses.flatMap((row) => row?.messageId ?? [])).toEqual(kept);
  expect(await db.pendingTaskTable.getAllPendingTask()).toMatchObject([task]);
  expect(getConversationStoreCompleted()).toBe(kept.includes('sent'));
  expect(localStorage.getItem('unprocessed_messages')).toBe(agrees ? '0' : lost);
});

it('still has what waits for its upload when the disk was full in the middle', async () => {
  const { messageTable } = setUpDirectory().db;
  await messageTable.save(testMessage(1, { messageId: 'old' }));
  await messageTable.save(testMessage(2, { messageId: 'upload', uploadStatus: 'failed' }));
  setHistoryUnwanted(true);
  const [database, resynchronisation] = [TestBed.inject(TestDatabase), TestBed.inject(Resynchronisation)];
  database.failsWhen = ({ operationType }) => operationType === 'beginAnew';
  await expect(resynchronisation.carryOut()).rejects.toThrow();

  database.failsWhen = () => false;
  await resynchronisation.carryOut();
  expect(await messageTable.getAllMessages()).toMatchObject([{ messageId: 'upload' }]);
});
