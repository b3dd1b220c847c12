import { isLetter } from '@ui/keyboard';
import { isMacPlatform } from '../device/platform';

/** A browser keeps Ctrl+W for its tabs, so there the shortcut takes Alt as well. */
export function closeShortcutLabel(isInShell: boolean): string {
  if (isMacPlatform()) return isInShell ? 'Cmd+W' : 'Cmd+Option+W';
  return isInShell ? 'Ctrl+W' : 'Ctrl+Alt+W';
}

export function isCloseShortcut(event: KeyboardEvent, isInShell: boolean): boolean {
  const isMac = isMacPlatform();
  return (
    isLetter(event, 'w') && event.metaKey === isMac && event.ctrlKey !== isMac && event.altKey !== isInShell && !event.shiftKey
  );
}

/** Left goes back to where the person came from; Up shows a thread's root in its chat. */
export type ThreadArrow = 'Left' | 'Up';

/** On macOS, Option with an arrow alone moves the caret. */
export function arrowShortcutLabel(arrow: ThreadArrow): string {
  return `${isMacPlatform() ? 'Option+Shift' : 'Alt'}+${arrow} Arrow`;
}

export function isArrowShortcut(event: KeyboardEvent, arrow: ThreadArrow): boolean {
  const { key, altKey, shiftKey, ctrlKey, metaKey } = event;
  return key === `Arrow${arrow}` && altKey && shiftKey === isMacPlatform() && !ctrlKey && !metaKey;
}
