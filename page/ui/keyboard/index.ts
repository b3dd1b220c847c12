export { type FocusTarget, KeyboardOwner } from './keyboard-owner';
export { isCharacter, isInTextEntry, isLetter, isShortcut } from './keys';
export { ShortcutRank } from './shortcut-rank';
