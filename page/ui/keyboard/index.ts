export { type FocusTarget, KeyboardOwner } from './keyboard-owner';
export { isCharacter, isInTextEntry, isShortcut, letterOf } from './keys';
export { ShortcutRank } from './shortcut-rank';
