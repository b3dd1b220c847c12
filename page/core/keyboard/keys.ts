export const TEXT_ENTRY = 'input, textarea, select, [contenteditable="true"]';

export function isInTextEntry({ target }: Event): boolean {
  return target instanceof Element && !!target.closest(TEXT_ENTRY);
}

/** The key stands for a character. */
export function isCharacter(event: KeyboardEvent): boolean {
  const hasModifier = (event.ctrlKey || event.metaKey || event.altKey) && !event.getModifierState('AltGraph');
  return event.key?.length === 1 && !hasModifier;
}

/** Ctrl or Cmd with a letter, given in lower case. */
export function isShortcut(event: KeyboardEvent, letter: string): boolean {
  return (event.ctrlKey || event.metaKey) && !event.altKey && !event.shiftKey && event.key.toLowerCase() === letter;
}
