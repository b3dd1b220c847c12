import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

/** The project's folder: one step up from this file, two from the bundle in dist/backend. */
const ROOT = ['..', '../..']
  .map((up) => join(import.meta.dirname, up))
  .find((folder) => existsSync(join(folder, 'backend/samples')))!;

export function projectPath(path: string): string {
  return join(ROOT, path);
}

/** One of the small real files that the scripted people send. */
export function sample(name: string): Buffer {
  return readFileSync(projectPath(`backend/samples/${name}`));
}

export function programVersion(): string {
  return (JSON.parse(readFileSync(projectPath('package.json'), 'utf8')) as { version: string }).version;
}
