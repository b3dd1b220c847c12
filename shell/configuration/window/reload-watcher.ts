import { watch } from 'node:fs';
import { pageFolder } from './page-files';
import type { ShellApp } from './shell-app';

const QUIET_TIME_MS = 1500;

/** For development: reloads the page once after each burst of changes to its built files. */
export function setupReloadWatcher(shellApp: ShellApp): void {
  let debouncer: NodeJS.Timeout | undefined;
  const watcher = watch(pageFolder, { recursive: true }, (_, path) => {
    if (/(^|[\\/])\./.test(path ?? '')) return;
    clearTimeout(debouncer);
    debouncer = setTimeout(reload, QUIET_TIME_MS);
  });
  watcher.on('error', () => undefined); // a file that a build has removed meanwhile

  function reload(): void {
    // A build may have replaced the folder that was watched.
    watcher.close();
    shellApp.getMainWindow()?.reload();
    setupReloadWatcher(shellApp);
  }
}
