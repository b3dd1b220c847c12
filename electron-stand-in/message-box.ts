/*
 * Shows a message by starting an installed browser on a page that is carried whole in its address.
 * The life of that process is the life of the window: closing it ends the wait, and the signal or
 * the program's own exit kills it. Where there is no screen or browser, nothing is shown and only
 * the signal is awaited.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { MessageBoxOptions } from 'electron';
import { silentFlags } from './browser/browser';
import { findBrowser, hasScreen, rootFlags } from './browser/installed-browser.mjs';

/** Shows the text in a small window. Settles when that is closed, or when the program takes it back. */
export async function showText({ title = '', message, detail = '', signal }: MessageBoxOptions): Promise<void> {
  const browser = hasScreen && findBrowser();
  // A signal that has already fired does not fire again, so waiting for it would never end.
  // Without a signal it returns at once.
  if (!browser) return void (signal && !signal.aborted && (await once(signal, 'abort')));

  // With a profile already in use, the browser would hand the page to the running process and
  // exit, which would look like a closed window.
  const folder = mkdtempSync(join(tmpdir(), 'message-'));
  const style = 'font:15px system-ui;margin:32px;color-scheme:light dark';
  const text = [`<title>${title}</title><meta name="color-scheme" content="light dark">`, `<h3>${message}</h3><p>${detail}</p>`];
  const window = spawn(browser, [
    `--app=data:text/html,${encodeURIComponent(`<body style="${style}">${text.join('')}`)}`,
    `--user-data-dir=${folder}`,
    '--window-size=520,260',
    '--no-first-run',
    '--no-default-browser-check',
    ...silentFlags,
    ...rootFlags,
  ]);
  const end = () => window.kill();
  signal?.addEventListener('abort', end);
  process.once('exit', end);
  await Promise.race([once(window, 'exit'), once(window, 'error')]);
  // The program outlives the window, and would otherwise gather one listener for each message.
  process.off('exit', end);
  rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
}
