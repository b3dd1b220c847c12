import { TestBed } from '@angular/core/testing';
import { setUpDirectory } from '@account/testing/test-directory';
import { PendingTaskQuery } from '@core/records';
import { GroupMembers } from './group-members';

const shownToasts = () => [...document.querySelectorAll('.vm-toast')].map(({ textContent }) => textContent.trim());

it('goes on adding people after a refusal, and sums up', async () => {
  const { backend, conversations } = setUpDirectory();
  backend.answer = ({ body }) =>
    backend.requests.length === 2 ? 500 : { success: { added: (body as { members: string[] }).members } };
  const group = conversations.addOrUpdate({ id: 'g', type: 'group' });
  await TestBed.inject(GroupMembers).addAndReport(
    group,
    Array.from({ length: 41 }, (_, index) => `p${index}`),
  );
  await expect
    .poll(shownToasts)
    .toEqual(['20 Participants could not be added!', '21 Participants added!', 'Could not add member to the group!']);
});

it('adds those to whom an earlier run did not get, save who was taken out since, and lists them, also where the back end fails to', async () => {
  const { backend, conversations, db } = setUpDirectory();
  conversations.addOrUpdate({ id: 'g', type: 'group', members: ['ana-desk'] });
  const order = { id: 'g_1_newMembers', groupId: 'g', memberIds: ['al', 'ben', 'zoe'], memberVersion: 3 };
  await db.pendingTaskTable.save({ ...order, query: PendingTaskQuery.newMembers });
  const moved = { members: ['al'], removed_members: ['ben'] };
  let isOutOfOrder = true;
  backend.answer = ({ path, body }) => {
    if (path.includes('?version')) return { success: moved };
    if (body) return { success: { added: ['zoe'] } };
    const answer = isOutOfOrder ? 500 : { success: { members: ['ana-desk', 'al', 'zoe'] } };
    isOutOfOrder = false;
    return answer;
  };
  TestBed.inject(GroupMembers);
  await expect.poll(() => db.pendingTaskTable.getAllPendingTask()).toEqual([]);
  expect(backend.requests.slice(0, 3)).toMatchObject([
    { path: '/v2/group/group-members/g?version=3' },
    { path: '/v2/group/add-group-member/g', body: { members: ['zoe'] } },
    { path: '/v2/group/group-members/g' },
  ]);
  // The next start may come before the event.
  await expect.poll(() => db.conversationTable.getAllConversation()).toMatchObject([{ members: ['ana-desk', 'al', 'zoe'] }]);
});
