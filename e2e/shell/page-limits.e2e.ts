/*
 * Checks what the page in the window can reach and what it gets from the shell: its own servers
 * and channels, outside links, previews, theme, badge and context menu. Small local servers take
 * the place of the real ones, so a request that fails was stopped on purpose and not by the
 * network. Tests call `bridge` inside the page as the app would, then compare the answers with the
 * shell's own record in `state` and `opened`, or with the messages in `heard`. Where something
 * must not happen, a later step or an exact list would show it.
 */
import type { ContextMenuRequest } from '@core/records';
import { serve } from '../../shell/testing/fixtures';
import { heardOn, startBareShell } from './bare-shell';

describe('the page in the window', () => {
  it('reaches its own endpoints and channels, and nothing else', async () => {
    // The header lets pages of any origin read the answer, so if a fetch is refused, the browser's
    // usual cross-origin check is not the reason.
    const answering = () => serve((_, response) => response.setHeader('access-control-allow-origin', '*').end('reached'));
    const [api, stranger] = [await answering(), await answering()];
    const player = await serve((_, response) =>
      response
        .setHeader('content-type', 'text/html')
        .end('<a href="https://example.org/watch" target="_blank">watch elsewhere</a>'),
    );
    // The API is named with the path `/desktop`, yet the fetch below asks for its root and is
    // answered, so what counts is the origin and not the path. The stranger appears nowhere in the
    // deployment.
    const program = await startBareShell({ deployment: { apiBaseUrl: `${api}/desktop`, appBaseUrl: `${player}/` } });
    const { page } = program;
    const home = page.url();

    const fetched = (address: string) =>
      page.evaluate(
        (url) =>
          fetch(url).then(
            (answer) => answer.text(),
            () => 'refused',
          ),
        address,
      );
    expect([await fetched(api), await fetched(stranger)]).toEqual(['reached', 'refused']);
    // An unknown path, one that decodes to `/../package.json` and one that cannot be decoded get
    // the start page instead of a file or an error.
    for (const path of ['/web', '/..%2fpackage.json', '/%zz']) expect(await fetched(path)).toContain('<title>Bare');
    // An inline script must not run. If it did, the body would be gone and the next step could not
    // append its frame.
    await page.evaluate(() =>
      document.head.append(Object.assign(document.createElement('script'), { text: 'document.body.remove()' })),
    );

    await page.evaluate(
      (src) => document.body.append(Object.assign(document.createElement('iframe'), { src })),
      `${player}/assets/youtube-embed/`,
    );
    await page.frameLocator('iframe').getByText('watch elsewhere').click();
    expect(await program.opened()).toBe('https://example.org/watch');

    await page.getByText('new window').click();
    await page.getByText('away').evaluate((link: HTMLElement) => link.click());
    // The first three are dropped without an error. The mail address loses both `attach` fields,
    // the second of which is only recognised once `%61` is decoded to `a`, and keeps its subject.
    await page.evaluate(async () => {
      for (const address of [
        'file:///bin/sh',
        'smb://host/share',
        'no address',
        'mailto:ben@example.org?subject=A%20plan&attach=/etc/passwd&%61ttach=x',
        'https://example.org/',
      ])
        await bridge.shell?.openExternal(address);
    });
    expect((await program.state()).opened).toEqual([
      'https://example.org/watch',
      'mailto:ben@example.org?subject=A%20plan',
      'https://example.org/',
    ]);
    // Neither of the two links clicked above may leave a further window or lead this one away, so
    // the start address has to be the only one open.
    await expect
      .poll(() =>
        page
          .context()
          .pages()
          .map((each) => each.url()),
      )
      .toEqual([home]);

    // The cast gets round the types of `bridge`, which would not accept these channels. The same
    // write is tried through both ways of sending and by a direct request, and reading the storage
    // afterwards shows that none took effect.
    const attempts = await page.evaluate(async () => {
      const loose = bridge as unknown as Record<string, (channel: string, data?: unknown) => unknown>;
      loose['send']('bridge:write-secrets', { token: 'forged' });
      loose['sendSync']('bridge:write-secrets', { token: 'forged' });
      await fetch('/.shell', {
        method: 'POST',
        body: '{"kind":"send","channel":"bridge:write-secrets","values":[{"token":"forged"}]}',
      });
      const asked = await (loose['invoke']('bridge:open-path', '/bin/sh') as Promise<unknown>).catch(() => 'refused');
      return [asked, bridge.protectedStorage?.read(), 'require' in window, 'tellShell' in window];
    });
    expect(attempts).toEqual(['refused', {}, false, false]);

    await page.evaluate(() => {
      bridge.on('share-url', () => JSON.parse('a listener that throws') as void);
      bridge.on('share-url', (_, data) => heard.push(['share-url', data]));
    });
    await program.secondStart('qvr-chat://x');
    // One entry comes from the page's own listener and one from the second listener added above,
    // which has to be called although the one before it throws.
    await expect.poll(() => heardOn(program, 'share-url')).toHaveLength(2);
  });

  it('gets previews, the colours of the system and the tray dot, and no Alt key', async () => {
    const site = await serve((_, response) => response.setHeader('content-type', 'text/html').end('<title>A page</title>'));
    const program = await startBareShell();
    const { page } = program;
    // What makes its listener throw keeps none of the later messages from being heard.
    await page.evaluate(() => bridge.send('download-abort', {} as never));
    expect(await page.evaluate((url) => bridge.invoke('get-url-meta-data', { url }), site)).toMatchObject({
      title: 'A page',
      reqUrl: site,
    });
    await expect(page.evaluate(() => bridge.invoke('get-url-meta-data', { url: 'no address' }))).rejects.toThrow('Invalid URL');

    await page.emulateMedia({ colorScheme: 'dark' });
    await expect.poll(() => heardOn(program, 'update-browser-theme')).toContain(true);
    expect(await page.evaluate(() => bridge.invoke('get-browser-theme'))).toBe(true);

    for (const [count, image] of [
      [3, 'trayIcon_badge.png'],
      [null, 'trayIcon.png'],
    ] as const) {
      await page.evaluate((count) => bridge.sendSync('update-badge', count), count);
      // `sendSync` returns only after the shell has answered, so the image can be read at once
      // without polling.
      expect((await program.state()).tray?.image).toContain(image);
    }

    await page.evaluate(() => addEventListener('keydown', ({ key }) => heard.push(['key', key])));
    for (const key of ['Alt', 'b']) await page.keyboard.press(key);
    expect(await page.evaluate(() => heard.filter(([name]) => name === 'key'))).toEqual([['key', 'b']]);
  });

  it('gets the menu that it asks for at a right-click, and each entry works', async () => {
    const program = await startBareShell();
    const { page } = program;
    const [words, field, menu] = [page.getByText('Plain words'), page.locator('textarea'), program.contextMenu()];
    const clipboard = () => page.evaluate(() => navigator.clipboard.readText());
    // The page sends its request from inside the `contextmenu` event. `once` removes the listener
    // after that, otherwise the next right-click would also send the request of this one.
    const rightClick = async (target: typeof words, request: ContextMenuRequest, x = 10) => {
      await page.evaluate(
        (request) => addEventListener('contextmenu', () => bridge.send('context-menu', request), { once: true }),
        request,
      );
      await target.click({ button: 'right', position: { x, y: 8 } });
    };
    // Compares the whole list of entries in their order before it clicks, so a menu with an entry
    // too many or too few fails even when the wanted one is there.
    const choose = async (label: string, ...entries: string[]) => {
      await expect.poll(() => menu.allTextContents()).toEqual(entries);
      await menu.getByText(label, { exact: true }).click();
    };

    await words.selectText();
    await rightClick(words, { value: 'chat', isTextSelected: true });
    await choose('Copy', 'Copy');
    await expect.poll(clipboard).toBe('Plain words');

    const link = { value: 'web-link', message: 'www.example.org/a' } as const;
    await rightClick(words, link);
    await choose('Copy Link', 'Copy Link', 'Open Link');
    await expect.poll(clipboard).toBe(link.message);
    await rightClick(words, link);
    await choose('Open Link', 'Copy Link', 'Open Link');
    expect(await program.opened()).toBe('https://www.example.org/a');
    expect(program.logs()).not.toContain('example.org');

    const edits = ['Cut', 'Copy', 'Paste', 'Select All'];
    const MIDDLE_OF_SECOND_WORD = 70;
    await field.focus(); // else the click would set the caret anew
    // Selects characters 6 to 11, the misspelt `wrold`. The right-click has to land on that word,
    // and choosing `world` replaces just the selection.
    await field.evaluate((area: HTMLTextAreaElement) => area.setSelectionRange('Hello '.length, 'Hello wrold'.length));
    await rightClick(field, { value: 'text-area', suggestionList: ['world', 'wold'] }, MIDDLE_OF_SECOND_WORD);
    await choose('world', 'world', 'wold', ...edits);
    await expect.poll(() => field.inputValue()).toBe('Hello world again');

    const selectedLength = () => field.evaluate((area: HTMLTextAreaElement) => area.selectionEnd - area.selectionStart);
    // Each row needs the one before: 17 characters are selected, cut to the clipboard and pasted
    // back, after which the caret stands without a selection.
    for (const [label, text, selected] of [
      ['Select All', 'Hello world again', 17],
      ['Cut', '', 0],
      ['Paste', 'Hello world again', 0],
    ] as const) {
      await rightClick(field, { value: 'text-area', suggestionList: [] });
      await choose(label, ...edits);
      await expect.poll(async () => [await field.inputValue(), await selectedLength()]).toEqual([text, selected]);
    }
  });
});
