import { AppUtils } from '@core/utils';

/** A browser keeps Ctrl+W for its tabs, so there the shortcut takes Alt as well. */
export function closeShortcutLabel(isInShell: boolean): string {
  if (AppUtils.isMacPlatform()) return isInShell ? 'Cmd+W' : 'Cmd+Option+W';
  return isInShell ? 'Ctrl+W' : 'Ctrl+Alt+W';
}

export function isCloseShortcut(event: KeyboardEvent, isInShell: boolean): boolean {
  const isMac = AppUtils.isMacPlatform();
  // Option turns the letter into another character.
  const isW = event.altKey ? event.code === 'KeyW' : event.key.toLowerCase() === 'w';
  return isW && event.metaKey === isMac && event.ctrlKey !== isMac && event.altKey !== isInShell && !event.shiftKey;
}
