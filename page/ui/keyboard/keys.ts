/** Where one writes. */
export const TEXT =
  'textarea, select, [contenteditable="true"], input:not([type="range"]):not([type="checkbox"]):not([type="radio"])';

export function isInTextEntry({ target }: Event): boolean {
  return target instanceof Element && !!target.closest('input, textarea, select, [contenteditable="true"]');
}

/** The key writes a character. On a Mac, Option turns letters into others; elsewhere Alt leaves them what they are, and writes nothing. */
export function isCharacter(event: KeyboardEvent): boolean {
  const { key, altKey, ctrlKey, metaKey } = event;
  const isWritten = event.getModifierState('AltGraph') || !(ctrlKey || metaKey || (altKey && /[a-z\d]/i.test(key)));
  return key?.length === 1 && isWritten;
}

/** Not the accent that comes before its letter: if the keyboard moved between the two, the accent would be lost. */
export function writes(event: KeyboardEvent): boolean {
  return isCharacter(event) || isShortcut(event, 'v');
}

/** It changes or sends a text, or moves within it. */
export function edits(event: KeyboardEvent): boolean {
  return /^(Enter|Backspace|Delete|Home|End)$/.test(event.key) || isShortcut(event, 'z');
}

/** Ctrl or Cmd with a letter. */
export function isShortcut(event: KeyboardEvent, letter: string): boolean {
  return (event.ctrlKey || event.metaKey) && !event.altKey && !event.shiftKey && isLetter(event, letter);
}

/**
 * Its key is that of the letter, whatever it writes: the system goes by the letter, and on a keyboard without Latin ones by the
 * place. What it has found stands in this field alone.
 */
export function isLetter({ keyCode }: KeyboardEvent, letter: string): boolean {
  return keyCode === letter.toUpperCase().charCodeAt(0);
}

/** It chooses, opens or goes elsewhere. */
export function isLeading(event: KeyboardEvent): boolean {
  return !writes(event) && (event.key?.length === 1 || /^(Tab|Arrow|Enter|Escape|Page|ContextMenu|F\d)/.test(event.key));
}

/** Enter goes on or sends in a text of several lines, and does nothing where nobody has the keyboard. Elsewhere it is the end. */
export function endsWriting({ key, ctrlKey, metaKey, target }: KeyboardEvent): boolean {
  const endsWithEnter = ctrlKey || metaKey || !(target as Element).matches('textarea, [contenteditable="true"], body');
  return key === 'Escape' || key === 'Tab' || (key === 'Enter' && endsWithEnter);
}
