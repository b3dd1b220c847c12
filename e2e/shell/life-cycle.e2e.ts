/*
 * Takes the program from its first start through hiding, crashes, logout, replacement and
 * quitting, and checks what the window, the tray, the disk and the page show at each stage.
 * `startBareShell` starts the shell with a small test page; tests then act on it through tray,
 * window and platform events, and read the result with `state`, the logs or the messages that the
 * page has collected in `heard`. Many effects arrive after the action returns and are therefore
 * polled. The behaviour on macOS and Windows is checked by loading a script that changes what the
 * shell takes for its platform.
 */
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import type { ShellGlobals } from '@core/records';
import { temporaryFolder } from '../../shell/testing/fixtures';
import { isAlive } from '../support/processes';
import type { Program } from '../support/program';
import { heardOn, nextOn, startBareShell } from './bare-shell';

const windowOf = async (program: Program) => (await program.state()).window;
/**
 * Node loads the required script before the program, so the platform is already changed when the
 * shell first looks at it. The path is resolved from the working directory, which has to be the
 * root of the project.
 */
const believing = (platform: string) => ({ NODE_OPTIONS: `--require "${resolve('e2e/shell/programs', `as-${platform}.cjs`)}"` });
const appInfoOf = ({ page }: Program) => page.evaluate(() => bridge.invoke('app-info-request'));
/** A script's output file is there, empty, before the text is. */
const writtenTo = (file: string) => existsSync(file) && readFileSync(file, 'utf8');

describe('the life of the program', () => {
  it('runs once on a data folder, takes links, and goes on behind a closed window until it is quit', async () => {
    const program = await startBareShell({ link: 'qvr-chat://open?token=first-secret' });
    const { page } = program;
    expect(await program.state()).toMatchObject({
      protocolClients: [],
      tray: { toolTip: 'Velmora', menu: ['Show', 'Hide', '', 'Quit Velmora'] },
      window: { title: 'Velmora Messenger', isVisible: true, isFocused: true, bounds: { width: 1100, height: 759 } },
    });
    // The link is handed out once: the first call takes it and the second gets an empty string.
    expect(await page.evaluate(async () => [await bridge.invoke('getSharedUrl'), await bridge.invoke('getSharedUrl')])).toEqual([
      'qvr-chat://open?token=first-secret',
      '',
    ]);

    // Empties the page's list, so that the exact comparison further down sees only what has come
    // since. `void` keeps the removed entries from being sent back to the test.
    await page.evaluate(() => void heard.splice(0));
    expect((await program.closeWindow()).window).toMatchObject({ isVisible: false, isFocused: false });
    await page.evaluate(() => bridge.send('notification-badge-count', { count: 5 }));
    await expect
      .poll(program.state)
      .toMatchObject({ badge: 5, tray: { image: expect.stringMatching(/_badge\.png$/) as string } });

    // The second process exits with 0 after handing its link over, and the running one shows its
    // hidden window and passes the link to the page.
    expect(await program.secondStart('qvr-chat://open?token=second-secret')).toBe(0);
    expect(await nextOn(program, 'share-url')).toEqual({ data: 'qvr-chat://open?token=second-secret' });
    expect(await windowOf(program)).toMatchObject({ isVisible: true, isFocused: true });
    // The order counts: `blur` comes from closing the window and `focus` from the second start,
    // followed by the platform and version that the page is told again.
    expect(await page.evaluate(() => heard)).toEqual([
      ['browser-window', 'blur'],
      ['browser-window', 'focus'],
      ['current-platform', 'linux'],
      ['app-version', { version: (await appInfoOf(program))?.appVersion }],
    ]);
    // Both links used so far end in `-secret`, so one check covers the tokens of the first and the
    // second start.
    expect(program.logs()).not.toContain('-secret');

    expect((await program.clickTray()).window).toMatchObject({ isVisible: false, isFocused: false });
    // The window is hidden at this point. Were a double click taken as two single ones, it would
    // be shown and hidden again.
    expect((await program.doubleClickTray()).window?.isVisible).toBe(true);
    // `clickTray` is passed on without its object and called bare, so in `Program` it must not
    // rely on `this`.
    for (const fetchBack of [program.clickTray, () => program.chooseInTray('Show')]) {
      await program.act({ kind: 'minimize' });
      expect((await fetchBack()).window).toMatchObject({ isVisible: true, isMinimized: false });
    }
    expect((await program.chooseInTray('Hide')).window).toMatchObject({ isVisible: false, isFocused: false });
    await page.evaluate(() => bridge.send('notification-click', { clicked: true }));
    await expect.poll(() => windowOf(program)).toMatchObject({ isVisible: true, isFocused: true });

    // The page first answers that it is not done and only a second later that it is. The quit has
    // to wait for the second answer, which the log then shows.
    await page.evaluate(() =>
      bridge.on('app-closing', (reply) => {
        reply.send('all-interval-cleared', { cleared: false });
        setTimeout(() => reply.send('all-interval-cleared', { cleared: true }), 1000); // it has a large file to store
      }),
    );
    await program.chooseInTray('Quit Velmora');
    await program.ended();
    expect(program.logs()).toMatch(/all-interval-cleared.*true/);
    expect(program.output).toBe('');
  });

  it('comes back by itself, with everything in place, when the process of its page ends', async () => {
    const program = await startBareShell();
    await program.page.evaluate(() => {
      bridge.protectedStorage?.write({ token: 'kept' });
      localStorage.setItem('draft', 'kept');
      resizeTo(900, 300);
    });
    // The page asked for a height of 300 but the window stops at 541, while the width of 900 is
    // taken as asked. Both must be found again after each crash.
    await expect.poll(() => windowOf(program)).toMatchObject({ bounds: { width: 900, height: 541 } });
    const before = await appInfoOf(program);
    // The mask keeps the bits for group and others, so the result is 0 only if the owner alone has
    // access: 0o600 passes, while 0o644 would leave 0o044.
    expect(statSync(join(program.dataFolder, 'browser/protected-storage')).mode & 0o077).toBe(0);

    const { pid } = await program.state();
    // SIGKILL has to come first. It leaves the program's process in place, so its pid can still be
    // compared with the one noted above; SIGSEGV makes the program start anew under another pid.
    for (const signal of ['SIGKILL', 'SIGSEGV'] as const) {
      await program.killPage(signal);
      expect(await program.page.evaluate(() => [bridge.protectedStorage?.read(), localStorage.getItem('draft')])).toEqual([
        { token: 'kept' },
        'kept',
      ]);
      expect(await appInfoOf(program)).toEqual(before);
      const { commandLine, window, ...state } = await program.state();
      expect([window?.bounds.width, window?.bounds.height]).toEqual([900, 541]);
      // Whoever ends the whole program ends its page too, and must not find that it has started again.
      expect([state.pid === pid, commandLine.at(-1) === '--relaunch']).toEqual(
        signal === 'SIGKILL' ? [true, false] : [false, true],
      );
    }

    // This page does not answer the closing notice. Whoever starts the program meanwhile gets it all the same.
    await program.page.keyboard.down('Control');
    await program.page.keyboard.down('q').catch(() => undefined); // the page may be gone before it confirms the key
    await program.start();
  });

  it('asks before it starts again when its page has crashed soon after such a start', async () => {
    // The flag takes the place of a link on the command line, so the program believes that it has
    // just been started again after a crash.
    const program = await startBareShell({ link: '--relaunch' });
    program.endPage('SIGSEGV');
    await program.ended();
    await expect.poll(() => program.output).toContain("Velmora's window keeps closing");
  });

  it('empties the databases and loads the page again for a logout', async () => {
    const program = await startBareShell();
    const { page } = program;
    await page.evaluate(async () => {
      // Opening a database that does not exist creates it, so there is something for the logout to
      // delete.
      await new Promise((resolve) => (indexedDB.open('messages').onsuccess = resolve));
      localStorage.setItem('app_name', 'velmora');
      history.pushState(null, '', '/chat/page');
    });
    // The wait for `load` is set up before the restart is asked for, otherwise a quick reload
    // could be missed. `localStorage` has to survive, while the databases must be gone.
    await Promise.all([page.waitForEvent('load'), program.askToRestart('restart-for-logout')]);
    expect(await page.evaluate(async () => [await indexedDB.databases(), localStorage.getItem('app_name')])).toEqual([
      [],
      'velmora',
    ]);
    await expect.poll(() => page.title()).toBe('Velmora Messenger');

    await program.secondStart('qvr-chat://open?share_url_id=7');
    // The list must hold exactly one entry, so after the reload the link arrives neither twice nor
    // not at all.
    await expect.poll(() => heardOn(program, 'share-url')).toEqual([{ data: 'qvr-chat://open?share_url_id=7' }]);
  });

  it('makes way for another version that is started', async () => {
    const former = await startBareShell();
    // Closing only hides the window, so the former program still runs and holds the data folder
    // when the new version starts on it.
    const { pid } = await former.closeWindow();
    const { page } = await startBareShell({ version: '99.0.0', dataFolder: former.dataFolder });
    expect((await page.evaluate(() => bridge.invoke('app-info-request')))?.appVersion).toBe('99.0.0');
    expect(isAlive(pid)).toBe(false);
  });

  it('ends when the platform asks', async () => {
    const program = await startBareShell();
    await program.act({ kind: 'app-event', name: 'before-quit', values: [] });
    await program.ended();
  });

  it('has no tray on macOS, hides at the close button, takes links from the system, and ends when that asks', async () => {
    const dataFolder = temporaryFolder();
    const bounds = { x: 0, y: 0, width: 900, height: 600 };
    writeFileSync(join(dataFolder, 'window-state.json'), JSON.stringify({ bounds, isFullScreen: true }));
    // Stands in for the system's `open` command, found first because the data folder leads the
    // PATH. It writes down its arguments instead of starting anything.
    writeFileSync(join(dataFolder, 'open'), `#!/bin/sh\necho "$@" > '${dataFolder}/opened'\n`, { mode: 0o755 });
    const env = { ...believing('macos'), PATH: `${dataFolder}:${process.env['PATH']}` };
    const program = await startBareShell({ dataFolder, env });
    await expect.poll(() => windowOf(program)).toMatchObject({ isFullScreen: true });
    expect((await program.closeWindow()).tray).toBeUndefined();
    // Closing has to leave full screen as well as hide the window, and it is polled because the
    // two need not be done when `closeWindow` returns.
    await expect.poll(() => windowOf(program)).toMatchObject({ isVisible: false, isFullScreen: false });
    expect((await program.act({ kind: 'app-event', name: 'activate', values: [] })).window?.isVisible).toBe(true);
    await program.act({ kind: 'app-event', name: 'open-url', values: ['qvr-chat://open?share_url_id=7'] });
    expect(await nextOn(program, 'share-url')).toEqual({ data: 'qvr-chat://open?share_url_id=7' });
    expect(await program.secondStart()).toBe(0);

    await program.page.evaluate(() => bridge.send('open-quovan', ['--name', 'Ana']));
    await expect.poll(() => writtenTo(join(dataFolder, 'opened'))).toContain('.app --args --name Ana');

    await program.act({ kind: 'app-event', name: 'before-quit', values: [] });
    await program.ended();
    expect(program.logs()).toContain('inside force quit');
  });

  it('marks saved files for Windows, and puts the number on the taskbar again when the window comes back', async () => {
    const program = await startBareShell({ env: believing('windows') });
    const shows = (picture: string) => expect.poll(async () => (await program.state()).overlay).toContain(picture);
    const setBadge = (count: number | null) => program.page.evaluate((count) => bridge.sendSync('update-badge', count), count);
    const properties = { filename: 'letter.doc', extension: '', downloadId: 'm1', srcPreview: false };
    const request = { url: 'data:,text', attachmentKey: '', attachmentIV: '', properties };
    await program.page.evaluate((request) => bridge.send('download', request), request);
    const { uri } = await nextOn(program, 'download complete');
    // On Windows this name means a second stream of the same file. Only the platform's name is
    // changed here, so on the real file system it is an ordinary file with a colon in its name.
    // Zone 3 is the internet.
    expect(readFileSync(`${uri}:Zone.Identifier`, 'utf8')).toContain('ZoneId=3');

    await setBadge(7);
    await shows('badges/7.png');
    await program.closeWindow();
    // The number changes while the window is hidden, so its return has to bring the latest one, 8,
    // and not the 7 shown before.
    await setBadge(8);
    await program.clickTray();
    await shows('badges/8.png');
  });

  it('finds in its package what others are told, and makes an AppImage known to the system', async () => {
    const folder = temporaryFolder();
    // The space, the percent sign and the dollar sign each need different treatment in a desktop
    // entry, which the `Exec` line below checks.
    const appImage = join(folder, '100% $new.AppImage');
    // `printf` puts a space after each argument, hence the one at the end of the text expected
    // below.
    writeFileSync(appImage, `#!/bin/sh\nprintf '%s ' "$@" > '${folder}/started'\n`, { mode: 0o755 });
    mkdirSync(join(folder, 'extraResources'));
    writeFileSync(join(folder, 'extraResources/ffmpeg'), '');
    const link = 'qvr-chat://open?token=secret';
    const program = await startBareShell({
      link,
      deploymentFile: '{"loginUrl":"https://example.org/register","loginURL":""}',
      env: { STAND_IN_PACKAGE: folder, APPIMAGE: appImage, APPDIR: dirname(process.execPath), XDG_DATA_HOME: folder },
    });

    expect((await program.state()).protocolClients).toEqual(['qvr-chat']);
    expect(program.logs()).toContain(`ffmpegPath ${folder}/extraResources/ffmpeg`);
    expect(program.logs()).toContain("settings that do not exist: [ 'loginURL' ]");
    const { page } = program;
    expect(await page.evaluate(() => (window as unknown as ShellGlobals).environment.loginUrl)).toBe(
      'https://example.org/register',
    );
    expect(await page.evaluate(() => bridge.invoke('getSharedUrl'))).toBe(link);
    const entry = readFileSync(join(folder, 'applications/velmora-appimage.desktop'), 'utf8').split('\n');
    // The file itself holds `%%` and two backslashes before the dollar sign, since the template
    // halves the four. A desktop entry reads a single percent sign as a field code, and unescapes
    // backslashes once for the string and once more for the quoted argument.
    expect(entry).toContain(`Exec="${folder}/100%% \\\\$new.AppImage" %U`);
    expect(entry).toContain('MimeType=x-scheme-handler/qvr-chat;');
    // Cuts off the five characters of `Icon=` to get the path. Without such a line the path is
    // empty, which does not exist, so the check fails.
    expect(existsSync(entry.find((line) => line.startsWith('Icon='))?.slice(5) ?? '')).toBe(true);

    await program.askToRestart();
    await program.ended();
    await expect.poll(() => writtenTo(join(folder, 'started'))).toBe(`--appimage-extract-and-run ${link} `);
  });

  it('is the agent edition under that name, and another desktop on another data folder', async () => {
    // Both editions run at the same time, so neither may take the other for a second start of
    // itself.
    const [main, agent] = await Promise.all([startBareShell(), startBareShell({ name: 'velmora-agent' })]);
    const { tray, window, applicationMenu } = await agent.state();
    expect([agent.page.url(), tray?.toolTip, window?.title]).toEqual([
      expect.stringContaining('qvr-chat-agent'),
      'Velmora Agent',
      'Velmora Agent Messenger',
    ]);
    expect(applicationMenu).toContain('Exit Velmora Agent');
    expect(tray?.image).toMatch(/trayIcon_agent\.png$/);
    // Read as latin1, each byte becomes one character, so the letters in the signature of a PNG
    // file can be found as text.
    expect(readFileSync(tray?.image ?? '', 'latin1')).toContain('PNG');

    const [ofMain, ofAgent] = await Promise.all([appInfoOf(main), appInfoOf(agent)]);
    expect([ofMain?.appName, ofAgent?.appName]).toEqual(['velmora', 'velmora-agent']);
    expect(ofAgent?.deviceId).not.toBe(ofMain?.deviceId);
  });
});
