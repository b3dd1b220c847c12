import { Column } from '../support/column';
import { editorOf, send } from '../support/composer';
import { seeded, shareSignedIn } from '../support/signed-in';

describe('somebody alone at the screen', () => {
  const shared = shareSignedIn({ backend: { typingTime: 50 } });
  const shows = (column: Column, text: string) => expect.poll(() => column.list.innerText()).toContain(text);

  it('learns the words from "help", and gets answers, changes and every kind of message', async () => {
    const { page, backend } = shared;
    const column = await Column.open(page, seeded.cleo);
    await send(column.root, 'help');
    await shows(column, 'Write one of these as your whole message');
    await expect.poll(() => column.statusOf('help')).toBe('seen');

    await send(column.root, 'delete', 'edit');
    await shows(column, 'See you at eight.');
    await expect.poll(() => column.list.innerText()).not.toMatch(/See you at seven|meant for somebody else/);

    const kinds = { picture: 'Image', voice: 'Voice', file: 'File', contact: 'Contact', task: 'Note', call: 'Call' };
    for (const [word, contentType] of Object.entries(kinds)) {
      await send(column.root, word);
      const last = async () => (await backend.control.history({ person: seeded.ana, conversation: seeded.cleo })).at(-1)!;
      await expect.poll(last).toMatchObject({ contentType });
      await expect.poll(column.messageIds).toContain((await last()).messageId);
    }
  });

  it('is added to a group, made its admin, and removed', async () => {
    const { page, backend, desktop } = shared;
    await send((await Column.open(page, seeded.ben)).root, 'group');
    const row = page.locator('[id^="convo_"]', { hasText: 'Welcome! Here you can try' }).first();
    const column = await Column.open(page, (await row.getAttribute('id'))!.replace('convo_', ''));

    await send(column.root, 'promote');
    await expect.poll(() => column.root.locator('.vm-system').last().innerText()).toMatch(/admin/i);
    await send(column.root, 'kick');
    await editorOf(column.root).waitFor({ state: 'hidden' });

    expect((await backend.control.publications()).filter(({ refused }) => refused)).toEqual([]);
    expect(await desktop.pageErrors()).toEqual([]);
  });
});
