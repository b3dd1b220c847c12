import { TestBed } from '@angular/core/testing';
import { setUpDirectory } from '@account/testing/test-directory';
import { GroupCategory, PendingTaskQuery } from '@core/records';
import { TestDatabase } from '@db/testing/test-database';
import { GroupOrders } from './group-orders';

it('makes the group of an earlier run with all its people, though the store can neither be read at first nor written', async () => {
  const { backend, db } = setUpDirectory();
  const memberIds = Array.from({ length: 41 }, (_, index) => `p${index}`);
  const order = { id: 'g_newGroup', groupId: 'g', groupName: 'Kites', groupCategory: GroupCategory.small, memberIds };
  await db.pendingTaskTable.save({ ...order, query: PendingTaskQuery.newGroup });
  const added: string[] = [];
  backend.answer = ({ body }) => {
    const { members = [] } = body as { members?: string[] };
    added.push(...members);
    return { success: { added: members } };
  };
  let reads = 0;
  TestBed.inject(TestDatabase).failsWhen = ({ operationType }) =>
    operationType === 'bulkPut' || (operationType === 'getAll' && ++reads <= 2);
  TestBed.inject(GroupOrders);
  await expect.poll(() => added).toEqual(memberIds);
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
