import { ChatService } from '@account/directory/chat.service';
import type { RestGroup } from '@core/records';
import { TestDesktop } from '@relay/incoming/testing/test-desktop';
import { defer } from 'rxjs';
import { GroupSettings } from './group-settings';

test('a text that is written anew before the back end has answered shows at once, and is the one that stays', async () => {
  const desk = await TestDesktop.start();
  const [settings, group] = [desk.get(GroupSettings), desk.conversation('design')!];
  const stored: unknown[] = [];
  vi.spyOn(desk.get(ChatService), 'updateGroup').mockImplementation((update) =>
    defer(async () => {
      if (update.description === 'One') await new Promise((resolve) => setTimeout(resolve, 50));
      stored.push(update.description);
      return { success: update as RestGroup };
    }),
  );
  const changes = ['One', 'Two'].map((text) => settings.changeText(group, 'description', text));
  const shown = () => settings.textOf(group, 'description');
  expect(shown()).toBe('Two');
  await changes[0];
  expect([group.description, shown()]).toEqual(['One', 'Two']);
  expect(await changes[1]).toBe(true);
  expect([stored.at(-1), group.description, shown()]).toEqual(['Two', 'Two', 'Two']);
});
