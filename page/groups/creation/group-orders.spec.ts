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
