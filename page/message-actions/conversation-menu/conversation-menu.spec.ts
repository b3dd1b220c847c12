import { ChatService } from '@account/directory/chat.service';
import { ChatThreadInfoList } from '@core/columns';
import type { Preferences } from '@core/records';
import { TestDesktop } from '@relay/incoming/testing/test-desktop';
import { ConversationMenu } from './conversation-menu';
import { ThreadMenu } from './thread-menu';

/** The back end agrees once all this has happened. */
async function setUp(meanwhile: (desk: TestDesktop) => unknown) {
  const desk = await TestDesktop.start();
  const root = desk.message();
  await desk.receive(root, desk.message({ threadId: root.messageId }));
  vi.spyOn(desk.get(ChatService), 'setUserPreferencesV2').mockImplementation((id, _, preferences) => {
    desk.preferences.set(id, preferences);
    meanwhile(desk);
    return Promise.resolve({ success: true });
  });
  const conversation = desk.conversation('ben')!;
  const set = (preferences: Preferences) => desk.get(ConversationMenu).setPreferences(conversation, preferences);
  return { desk, root, conversation, set };
}

test('what the phone has set before the answer comes counts for more than the press', async () => {
  const { desk, root, conversation, set } = await setUp(({ preferences }) =>
    preferences.forEach((_, id) => preferences.set(id, { muted: false })),
  );
  await set({ muted: true });
  expect(conversation.muted).toBe(false);
  await desk.get(ThreadMenu).setPreferences(root.messageId, { muted: true });
  expect(await desk.db.threadTable.getThreadByID(root.messageId)).toMatchObject({ muted: false });
});

test.each([true, false])('a chat that was hidden closes unless the person writes there by now (%s)', async (writes) => {
  const { desk, conversation, set } = await setUp(() => {
    if (writes) document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true }));
  });
  const columns = desk.get(ChatThreadInfoList);
  columns.add({ conversation });
  await set({ archived: true });
  expect([conversation.archived, !!columns.getColumn('ben')]).toEqual([true, writes]);
});
