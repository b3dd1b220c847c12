import { existsSync } from 'node:fs';
import { app, shell } from 'electron';
import { appInfo } from './app-info';
import { isDocument } from '../services/file-names';
import { eLogger } from './logger';
import { page } from './page-link';

let isPageListening = false;

/** The link of a first start: its first argument that is no option. */
export function linkOfFirstStart(): string {
  return process.argv.slice(app.isPackaged ? 1 : 2).find((argument) => !argument.startsWith('--')) ?? '';
}

export function setPageListensForLinks(isListening: boolean): void {
  isPageListening = isListening;
}

/** Hands a link to the page. One that comes before the page listens waits until it is asked for. */
export function shareUrl(link: string): void {
  if (!isPageListening) {
    if (link.includes('://')) appInfo.sharedUrl = link;
    return;
  }
  page.send('share-url', { data: link });
  appInfo.sharedUrl = '';
}

export function takeSharedUrl(): string {
  const link = appInfo.sharedUrl;
  appInfo.sharedUrl = '';
  return link;
}

/** Addresses come from other people, and the system would start a program for any scheme: only web and mail pass. */
export async function openExternal(address: string): Promise<void> {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  if (!url || !['http:', 'https:', 'mailto:'].includes(url.protocol)) {
    eLogger.warn('Refused to open an address of the scheme', url?.protocol ?? 'none');
    return;
  }
  if (url.protocol === 'mailto:') url.search = textFields(url.search); // "attach" would add a file of this machine
  await shell.openExternal(url.href);
}

const textFields = (search: string) =>
  search
    .slice(1)
    .split('&')
    .filter((field) => /^(subject|body|cc|bcc)=/i.test(field))
    .join('&');

/** Files come from other people too: one that might be a program is only shown in its folder. Gives an error text or none. */
export async function openFile(path: string): Promise<string> {
  if (!existsSync(path)) return 'The file is gone';
  if (isDocument(path)) return shell.openPath(path);
  shell.showItemInFolder(path);
  return '';
}
