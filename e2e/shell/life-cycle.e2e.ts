import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { Program } from '../support/program';
import { heardOn, nextOn, startBareShell } from './bare-shell';

const windowOf = async (program: Program) => (await program.state()).window;
const appInfoOf = ({ page }: Program) => page.evaluate(() => bridge.invoke('app-info-request'));

describe('the life of the program', () => {
  it('runs once on a data folder, takes links, and goes on behind a closed window until it is quit', async () => {
    const program = await startBareShell({ link: 'qvr-chat://open?token=first-secret' });
    const { page } = program;
    expect(await program.state()).toMatchObject({
      protocolClients: ['qvr-chat'],
      tray: { toolTip: 'Velmora', menu: ['Show', 'Hide', '', 'Quit Velmora'] },
      window: { title: 'Velmora Messenger', isVisible: true, isFocused: true, bounds: { width: 1100, height: 759 } },
    });
    expect(await page.evaluate(async () => [await bridge.invoke('getSharedUrl'), await bridge.invoke('getSharedUrl')])).toEqual([
      'qvr-chat://open?token=first-secret',
      '',
    ]);

    await page.evaluate(() => void heard.splice(0));
    expect((await program.closeWindow()).window).toMatchObject({ isVisible: false, isFocused: false });
    await page.evaluate(() => bridge.send('notification-badge-count', { count: 5 }));
    await expect
      .poll(program.state)
      .toMatchObject({ badge: 5, tray: { image: expect.stringMatching(/_badge\.png$/) as string } });

    expect(await program.secondStart('qvr-chat://open?token=second-secret')).toBe(0);
    expect(await nextOn(program, 'share-url')).toEqual({ data: 'qvr-chat://open?token=second-secret' });
    expect(await windowOf(program)).toMatchObject({ isVisible: true, isFocused: true });
    expect(await page.evaluate(() => heard)).toEqual([
      ['browser-window', 'blur'],
      ['browser-window', 'focus'],
      ['current-platform', 'linux'],
      ['app-version', { version: (await appInfoOf(program))?.appVersion }],
    ]);
    expect(program.logs()).not.toContain('-secret');

    expect((await program.clickTray()).window?.isVisible).toBe(false);
    await page.evaluate(() => bridge.send('notification-click', { clicked: true }));
    await expect.poll(() => windowOf(program)).toMatchObject({ isVisible: true, isFocused: true });

    await page.evaluate(() => bridge.on('app-closing', (reply) => reply.send('all-interval-cleared', { cleared: true })));
    await program.chooseInTray('Quit Velmora');
    await program.ended();
    expect(program.logs()).toContain('all-interval-cleared');
    expect(program.output).toBe('');
  });

  it('comes back by itself, with everything in place, when the process of its page is killed', async () => {
    const program = await startBareShell();
    await program.page.evaluate(() => {
      bridge.protectedStorage?.write({ token: 'kept' });
      localStorage.setItem('draft', 'kept');
      resizeTo(900, 300);
    });
    await expect.poll(() => windowOf(program)).toMatchObject({ bounds: { width: 900, height: 541 } });
    const before = await appInfoOf(program);
    expect(statSync(join(program.dataFolder, 'browser/protected-storage')).mode & 0o077).toBe(0);

    const page = await program.killPage();

    expect(await page.evaluate(() => [bridge.protectedStorage?.read(), localStorage.getItem('draft')])).toEqual([
      { token: 'kept' },
      'kept',
    ]);
    expect(await appInfoOf(program)).toEqual(before);
    const { commandLine, window } = await program.state();
    expect([commandLine.at(-1), window?.bounds.width, window?.bounds.height]).toEqual(['--relaunch', 900, 541]);

    // This page does not answer the closing notice.
    await page.keyboard.down('Control');
    await page.keyboard.down('q').catch(() => undefined); // the page may be gone before it confirms the key
    await program.ended();
  });

  it('empties the databases and loads the page again for a logout', async () => {
    const program = await startBareShell();
    const { page } = program;
    await page.evaluate(async () => {
      await new Promise((resolve) => (indexedDB.open('messages').onsuccess = resolve));
      localStorage.setItem('app_name', 'velmora');
      history.pushState(null, '', '/chat/page');
    });
    await Promise.all([page.waitForEvent('load'), page.evaluate(() => bridge.send('restart-for-logout'))]);
    expect(await page.evaluate(async () => [await indexedDB.databases(), localStorage.getItem('app_name')])).toEqual([
      [],
      'velmora',
    ]);
    await expect.poll(() => page.title()).toBe('Velmora Messenger');

    await program.secondStart('qvr-chat://open?share_url_id=7');
    await expect.poll(() => heardOn(program, 'share-url')).toEqual([{ data: 'qvr-chat://open?share_url_id=7' }]);
  });

  it('ends when the platform asks, and opens no page that would take a locked key store for a logout', async () => {
    const program = await startBareShell();
    await program.act({ kind: 'app-event', name: 'before-quit', values: [] });
    await program.ended();

    const file = join(program.dataFolder, 'browser/protected-storage');
    writeFileSync(file, '{"encrypted":"AAAA"}');
    await expect(program.start()).rejects.toThrow('ended at its start');
    expect([program.logs(), readFileSync(file, 'utf8')]).toEqual([expect.stringContaining('key store'), '{"encrypted":"AAAA"}']);
  });

  it('has no tray on macOS, hides at the close button, takes links from the system, and ends when that asks', async () => {
    const program = await startBareShell({ env: { NODE_OPTIONS: `--require ${resolve('e2e/shell/programs/as-macos.cjs')}` } });
    const closed = await program.closeWindow();
    expect([closed.tray, closed.window?.isVisible]).toEqual([undefined, false]);
    expect((await program.act({ kind: 'app-event', name: 'activate', values: [] })).window?.isVisible).toBe(true);
    await program.act({ kind: 'app-event', name: 'open-url', values: ['qvr-chat://open?share_url_id=7'] });
    expect(await nextOn(program, 'share-url')).toEqual({ data: 'qvr-chat://open?share_url_id=7' });
    expect(await program.secondStart()).toBe(0);

    await program.act({ kind: 'app-event', name: 'before-quit', values: [] });
    await program.ended();
    expect(program.logs()).toContain('inside force quit');
  });

  it('is the agent edition under that name, and another desktop on another data folder', async () => {
    const [main, agent] = await Promise.all([startBareShell(), startBareShell({ name: 'velmora-agent' })]);
    const { protocolClients, tray, window, applicationMenu } = await agent.state();
    expect([protocolClients, tray?.toolTip, window?.title]).toEqual([
      ['qvr-chat-agent'],
      'Velmora Agent',
      'Velmora Agent Messenger',
    ]);
    expect(applicationMenu).toContain('Exit Velmora Agent');
    expect(tray?.image).toMatch(/trayIcon_agent\.png$/);
    expect(readFileSync(tray?.image ?? '', 'latin1')).toContain('PNG');

    const [ofMain, ofAgent] = await Promise.all([appInfoOf(main), appInfoOf(agent)]);
    expect([ofMain?.appName, ofAgent?.appName]).toEqual(['velmora', 'velmora-agent']);
    expect(ofAgent?.deviceId).not.toBe(ofMain?.deviceId);
  });
});
