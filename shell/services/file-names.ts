/** A name from a message must not lead out of its folder, on any system. Empty when nothing of it can name a file. */
export function lastPathComponent(name: string): string {
  const last = name.split('/').at(-1)?.split('\\').at(-1) ?? '';
  return last === '.' || last === '..' ? '' : last;
}
