import { randomUUID } from 'node:crypto';
import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { standStill } from '../stand-still';

const PAUSE_MS = 50;
const MOST_ATTEMPTS = 40;

/**
 * Replaces a file by one that only the user can read. Whenever the program ends, the old or the new content is there
 * whole; and a link that someone has planted under the name is replaced, not followed.
 */
export function writePrivateFile(path: string, content: string): void {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  const draft = join(dirname(path), `.${randomUUID()}`);
  try {
    writeFileSync(draft, content, { mode: 0o600, flag: 'wx', flush: true });
    replace(path, draft);
  } finally {
    rmSync(draft, { force: true });
  }
}

/** On Windows this is refused for as long as a virus scanner or a backup looks at the old file. */
function replace(path: string, draft: string): void {
  for (let attempt = 1; ; attempt++) {
    try {
      renameSync(draft, path);
      return;
    } catch (error) {
      const isHeld = ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '');
      if (!isHeld || attempt === MOST_ATTEMPTS) throw error;
      standStill(PAUSE_MS);
    }
  }
}
