export { type FocusTarget, KeyboardOwner } from './keyboard-owner';
export { isCharacter, isInTextEntry, isLetter, isShortcut, writes } from './keys';
export { ShortcutRank } from './shortcut-rank';
