import { extname } from 'node:path';

/** What is read or played, never run, by the program that the system opens it with. */
const DOCUMENTS =
  /^\.(pdf|docx?|xlsx?|pptx?|od[tsp]|rtf|txt|md|csv|json|epub|vcf|ics|zip|jpe?g|png|gif|webp|bmp|tiff?|hei[cf]|mp[34]|m4[av]|aac|wav|ogg|opus|flac|mov|webm|mkv|avi)$/i;

/** False for programs and scripts, and for every kind that might be one. */
export const isDocument = (path: string): boolean => DOCUMENTS.test(extname(path));

/** A name from a message must not lead out of its folder, on any system. Empty when nothing of it can name a file. */
export function lastPathComponent(name: string): string {
  const last = name.split('/').at(-1)?.split('\\').at(-1) ?? '';
  return last === '.' || last === '..' ? '' : last;
}
