export { arrowShortcutLabel, closeShortcutLabel, isArrowShortcut, isCloseShortcut } from './column-shortcuts';
export { KeyDispatcher, type KeyHandler, KeyRank, type PageClick } from './key-dispatcher';
export { type KeyboardHeir, KeyboardHeirs } from './keyboard-heirs';
export { isCharacter, isInTextEntry, isShortcut } from './keys';
