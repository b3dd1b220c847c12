/**
 * What befalls the data folder while the program is off: it starts with the person signed in and all conversations listed, or
 * says what is wrong. VELMORA_DAMAGE=all tries every kind of damage on every file, which takes minutes.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import {
  lstatSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chatPageOpen, seeded, shareSignedIn } from '../support/signed-in';
import { button, row } from './screens';

/**
 * Ten minutes, as one test stops and starts the program again for each of its cases.
 */
const TIME = { timeout: 600_000 };
const MEGABYTE = 1024 * 1024;
const VITAL = [
  /^protected-storage$/,
  /^protected-storage.copy$/,
  /Local Storage.*CURRENT$/,
  /Local Storage.*MANIFEST/,
  /Local Storage.*\.log$/,
  /IndexedDB.*CURRENT$/,
  /IndexedDB.*MANIFEST/,
  /IndexedDB.*\.log$/,
  /QuotaManager$/,
  /^Default.Preferences$/,
  /^Local State$/,
];
/** The last one is for all others at once: the databases' older parts, caches and the like. */
const FILES = [...VITAL, new RegExp(`^(?!.*(${VITAL.map(({ source }) => source).join('|')}))`)];
/**
 * Each works on a closed file in place. Cutting short keeps the first half rounded down, so 1001
 * bytes become 500, and what is left looks like a write that was broken off.
 */
const DAMAGES: [string, (file: string) => void][] = [
  ['cut short', (file) => truncateSync(file, statSync(file).size >> 1)],
  ['emptied', (file) => truncateSync(file, 0)],
  ['removed', (file) => rmSync(file)],
];
/**
 * Without the variable each pattern gets one damage in turn, by its index modulo three: index 0 is
 * cut short, 1 emptied, 2 removed, 3 cut short again. Twelve patterns make 12 cases, and 36 with
 * "all". Moving an entry in VITAL therefore changes which damage the entries after it meet.
 */
const CASES =
  process.env['VELMORA_DAMAGE'] === 'all'
    ? FILES.flatMap((file) => DAMAGES.map(([name, damage]) => ({ file, name, damage })))
    : FILES.map((file, index) => ({ file, name: DAMAGES[index % 3][0], damage: DAMAGES[index % 3][1] }));

/** A small disk of its own for the data folder, where the test may mount one. */
const disk = mkdtempSync(join(tmpdir(), 'velmora-disk-'));
/**
 * Has to come before anything is written to the data folder, because a mount laid over the
 * directory later would hide what is already in it.
 */
const hasDisk = mountDisk();
const shared = shareSignedIn({ program: { dataFolder: join(disk, 'data') } });
/**
 * The patterns are tried on paths relative to the "browser" folder, so "Default.Preferences"
 * matches "Default/Preferences", its dot standing for the separator. The folder is read anew at
 * each call, as names of database files change between runs. lstat does not follow links, so a
 * link whose target is gone is left out instead of throwing.
 */
function filesLike(pattern: RegExp): string[] {
  const folder = join(shared.desktop.dataFolder, 'browser');
  const names = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((name) => pattern.test(name));
  return names.map((name) => join(folder, name)).filter((path) => lstatSync(path).isFile());
}

/**
 * Where mounting is refused, the directory stays an ordinary one and the suite runs in it; the
 * full-disk test is then skipped. The size of 400 MB is also what bounds the filling in that test.
 */
function mountDisk(): boolean {
  try {
    execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=400m', 'tmpfs', disk], { stdio: 'ignore' });
    return true;
  } catch {
    return false;
  }
}

afterAll(() => {
  // The mount has to go first, since a directory that is a mount point cannot be removed. A lazy
  // unmount detaches it at once, even if some process still holds a file there.
  if (hasDisk) execFileSync('umount', ['--lazy', disk]);
  rmSync(disk, { recursive: true });
});

/**
 * Each caller passes a text not used before. Its arrival in Ben's row shows that the session still
 * receives, which a row restored from disk would not prove.
 */
async function expectAllThere(news: string): Promise<void> {
  const { backend, desktop } = shared;
  const unopened = desktop.page.getByText('cannot open the messages on this computer');
  // Either the application or the notice ends the wait. As isVisible answers at once without
  // waiting, asking it any earlier could miss the notice.
  await desktop.page.locator('app-velmora').or(unopened).first().waitFor({ state: 'attached' });
  if (await unopened.isVisible()) await button(desktop.page, 'Yes').click();
  await chatPageOpen(desktop.page);
  await backend.control.write({ from: seeded.ben, to: seeded.ana, text: news });
  for (const name of ['Cleo Marsh', 'Design']) await row(desktop.page, name).waitFor();
  await row(desktop.page, 'Ben Ode').getByText(news).waitFor();
  // What was lost with the keys can be had from the phone, and the person is asked.
  const others = desktop.page.getByRole('dialog').filter({ hasNotText: 'do you want to sync them from your phone?' });
  expect(await others.count()).toBe(0);
}

test('a damaged file costs nobody the session or a conversation', TIME, async () => {
  const { desktop } = shared;
  // The damage adds up: all cases run on the same data folder, so each one begins with whatever
  // the program made of the one before.
  for (const { file, name, damage } of CASES) {
    await desktop.stop();
    // A pattern that matches nothing would damage nothing and the case would pass for no reason,
    // so an empty list fails here and names the pattern.
    expect(filesLike(file), file.source).not.toEqual([]);
    for (const path of filesLike(file)) damage(path);
    await desktop.start();
    await expectAllThere(`File ${FILES.indexOf(file)} ${name}`);
  }
});

test('a session that cannot be read is waited for, and a missing one is there again once it is put back', TIME, async () => {
  const { desktop } = shared;
  await desktop.stop();
  const files = filesLike(/^protected-storage/);
  const session = readFileSync(files[0], 'utf8');
  for (const file of files) writeFileSync(file, session.slice(0, 50));
  // Not awaited yet, because the start is held up until the session can be read. The output is
  // what tells that it has got as far as the unreadable keys.
  const started = desktop.start();
  await expect.poll(() => desktop.output).toContain('cannot open its keys');
  // One mended file has to be enough: the others still hold just their first 50 characters.
  writeFileSync(files[0], session);
  await started;
  await expectAllThere('Keys mended');

  await desktop.stop();
  // The list was taken before the renaming, so it still has the old names, and the same list
  // serves to put the files back.
  for (const file of files) renameSync(file, `${file}.away`);
  await desktop.start();
  await desktop.page.getByText("keys of this computer's messages are missing").waitFor();
  await desktop.stop();
  for (const file of files) renameSync(`${file}.away`, file);
  await desktop.start();
  await expectAllThere('Keys put back');
});

test('messages whose database cannot be opened are there as soon as its missing file is back', TIME, async () => {
  const { desktop } = shared;
  // Relies on the test before, whose last message is the one looked for here and again at the end.
  await row(desktop.page, 'Ben Ode').getByText('Keys put back').waitFor();
  await desktop.stop();
  const [file] = filesLike(/IndexedDB.*MANIFEST/);
  renameSync(file, `${file}.away`);
  await desktop.start();
  await desktop.page.getByText('cannot open the messages on this computer').waitFor();
  // Put back while the program runs. The row has to appear without a restart and without an answer
  // to the notice.
  renameSync(`${file}.away`, file);
  await row(desktop.page, 'Ben Ode').getByText('Keys put back').waitFor();
  expect(await desktop.page.getByRole('dialog').count()).toBe(0);
});

test('on a full disk the program says so, and goes on once there is room', TIME, async ({ skip }) => {
  skip(!hasDisk, 'it needs the right to mount a small disk');
  const { desktop } = shared;
  await desktop.stop();
  const filler = join(disk, 'filler');
  expect(() => {
    // The loop has no end but the error. On a disk of 400 MB that comes after at most 400 pieces
    // of one megabyte, whereas on an ordinary disk it would use up the whole of it, hence the skip
    // above.
    for (let size = MEGABYTE; ;) writeFileSync(filler, Buffer.alloc(size), { flag: 'a' });
  }).toThrow('ENOSPC');
  // Run to its end first, as the launcher is expected to give up by itself with status 1. The
  // start after it is another matter: it stays waiting and goes on when the filler is removed.
  const launcher = spawnSync(process.execPath, ['tools/start.mjs'], { env: desktop.env, encoding: 'utf8' });
  expect([launcher.status, launcher.stderr]).toEqual([1, expect.stringContaining('is full. Free some space')]);
  const started = desktop.start();
  await expect.poll(() => desktop.output).toContain('Your disk is full');
  rmSync(filler);
  await started;
  await expectAllThere('Room again');
});
