import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { temporaryFolder } from '../../testing/fixtures';
import { writePrivateFile } from './private-file';

const held = vi.hoisted(() => ({ times: 0 }));
vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>();
  const renameSync = (from: string, to: string) => {
    if (held.times-- > 0) throw Object.assign(new Error('held by a scanner'), { code: 'EPERM' });
    fs.renameSync(from, to);
  };
  return { ...fs, renameSync };
});

it('replaces a file that another program holds for a moment', () => {
  const folder = temporaryFolder();
  for (const content of ['old', 'new']) {
    held.times = 2;
    writePrivateFile(join(folder, 'secrets'), content);
  }
  expect([readdirSync(folder), readFileSync(join(folder, 'secrets'), 'utf8')]).toEqual([['secrets'], 'new']);
});
