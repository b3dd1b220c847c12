import { clipboard, Menu, type MenuItemConstructorOptions, type WebContents } from 'electron';
import type { ContextMenuRequest } from '@core/records';
import { openExternal } from '../links';
import { eLogger } from '../logger';
import { copyItem, editItems, separator } from '../menus';
import { page } from '../page-link';
import type { ShellApp } from '../window/shell-app';

/** The page says what was right-clicked just before the window reports the click itself. */
export function handleContextMenu(shellApp: ShellApp): void {
  let pending: ContextMenuRequest | undefined;

  page.on('context-menu', (request) => {
    eLogger.info('context-menu', request.value);
    pending = request;
  });

  shellApp.withEveryMainWindow((window) =>
    window.webContents.on('context-menu', () => {
      const items = pending ? itemsFor(pending, window.webContents) : [];
      pending = undefined;
      if (items.length > 0) Menu.buildFromTemplate(items).popup({ window });
    }),
  );
}

function itemsFor(request: ContextMenuRequest, contents: WebContents): MenuItemConstructorOptions[] {
  const { value, isTextSelected, message = '', suggestionList = [] } = request;
  switch (value) {
    case 'chat':
      return isTextSelected ? [copyItem] : [];
    case 'web-link':
      return [
        { label: 'Copy Link', click: () => void clipboard.writeText(message) },
        { label: 'Open Link', click: () => void openExternal(withScheme(message)) },
      ];
    case 'text-area': {
      // The page has selected the word. Electron's own replacement does nothing for one that the checker has yet to mark.
      const suggestions = suggestionList.map((word) => ({ label: word, click: () => void contents.insertText(word) }));
      return suggestions.length > 0 ? [...suggestions, separator, ...editItems] : editItems;
    }
    default:
      return [];
  }
}

/** A link's visible text often begins with the host: "www.example.org/page", "example.org:8080". */
function withScheme(text: string): string {
  const isBareHost = /^(\/\/)?[^\s:/@]+\.[^\s:/@]+(:\d+)?([/?#]|$)/.test(text);
  return isBareHost ? `https://${text.replace(/^\/\//, '')}` : text;
}
