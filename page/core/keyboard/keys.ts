const TEXT_ENTRY = 'input, textarea, select, [contenteditable="true"]';

export function isInTextEntry({ target }: Event): boolean {
  return target instanceof Element && !!target.closest(TEXT_ENTRY);
}

/** The press writes a character into a field. */
export function isTyping(event: KeyboardEvent): boolean {
  const hasModifier = (event.ctrlKey || event.metaKey || event.altKey) && !event.getModifierState('AltGraph');
  return event.key?.length === 1 && !hasModifier && isInTextEntry(event);
}

/** Ctrl or Cmd with a letter, given in lower case. */
export function isShortcut(event: KeyboardEvent, letter: string): boolean {
  return (event.ctrlKey || event.metaKey) && !event.altKey && !event.shiftKey && event.key.toLowerCase() === letter;
}
