import { TestBed } from '@angular/core/testing';
import { setUpDirectory } from '@account/testing/test-directory';
import { GroupCategory, PendingTaskQuery } from '@core/records';
import { Drafts } from '@db/drafts';
import { TestDatabase } from '@db/testing/test-database';
import { PendingTasks } from '@relay/connection/pending-tasks';
import { KeyboardOwner } from '@ui/keyboard';
import { GroupOrders } from './group-orders';

it('makes the group of an earlier run with all its people and first words, though the store fails at first', async () => {
  const { backend, db } = setUpDirectory();
  const memberIds = Array.from({ length: 41 }, (_, index) => `p${index}`);
  const order = { id: 'g_newGroup', groupId: 'g', groupName: 'Kites', groupCategory: GroupCategory.small, memberIds };
  await db.pendingTaskTable.save({ ...order, query: PendingTaskQuery.newGroup, teamId: 't' });
  const drafts = TestBed.inject(Drafts);
  drafts.setDraft('g', { msg: 'Wind is up' });
  // What somebody is writing there already is put down once they pause.
  vi.spyOn(TestBed.inject(KeyboardOwner), 'pause').mockImplementation(() =>
    Promise.resolve(drafts.setDraft('other', { msg: ' today' })),
  );
  const added: string[] = [];
  backend.answer = ({ path, body }) => {
    if (path.startsWith('/v2/team/')) return { success: { added_groups: [{ group_id: 'other' }] } };
    const { members = [] } = (body ?? {}) as { members?: string[] };
    added.push(...members);
    return { success: { added: members } };
  };
  let reads = 0;
  const database = TestBed.inject(TestDatabase);
  database.failsWhen = ({ operationType }) => operationType === 'bulkPut' || (operationType === 'getAll' && ++reads <= 2);
  TestBed.inject(GroupOrders);
  await expect.poll(() => added).toEqual(memberIds);
  expect(['g', 'other'].map((id) => drafts.getMsgDraftFromMap(id).msg)).toEqual(['', 'Wind is up today']);
  database.failsWhen = () => false;
  // What is written to the group waits for that.
  await expect.poll(() => db.pendingTaskTable.getAllPendingTask()).toEqual([]);
});

it('adds only who is missing when all but the note of it was done, save who was taken out since', async () => {
  const { backend, db } = setUpDirectory();
  const order = { id: 'g_newGroup', groupId: 'g', groupName: 'Kites', groupCategory: GroupCategory.small };
  await db.pendingTaskTable.save({ ...order, query: PendingTaskQuery.newGroup, memberIds: ['al', 'ben', 'zoe'] });
  const added: unknown[] = [];
  backend.answer = ({ path, body }) => {
    if (path.includes('group-members')) return { success: { members: ['al'], removed_members: ['ben'] } };
    if (!path.includes('add-group-member')) return body ? 400 : { success: { group_id: 'g', group_name: 'Kites' } };
    added.push(body);
    return { success: { added: ['zoe'] } };
  };
  TestBed.inject(GroupOrders);
  await expect.poll(() => db.pendingTaskTable.getAllPendingTask()).toEqual([]);
  expect(added).toEqual([{ members: ['zoe'] }]);
});

it('lets everybody get what is written to a new large group, though its photo is still on the way', async () => {
  const { backend, db } = setUpDirectory();
  const photo = { picture: new Blob(['photo']), format: 'jpeg' } as const;
  const order = { id: 'g_newGroup', groupId: 'g', groupName: 'Notices', groupCategory: GroupCategory.large, photo };
  await db.pendingTaskTable.save({ ...order, query: PendingTaskQuery.newGroup, memberIds: ['al'] });
  backend.answer = ({ path }) => (path.includes('avatar') ? new Promise(() => undefined) : { success: { added: ['al'] } });
  TestBed.inject(GroupOrders);
  await expect.poll(() => TestBed.inject(PendingTasks).isFilling('g'), { timeout: 10_000 }).toBe(false);
  expect(await db.pendingTaskTable.getAllPendingTask()).toMatchObject([order]);
});
