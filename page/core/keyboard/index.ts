export { arrowShortcutLabel, closeShortcutLabel, isArrowShortcut, isCloseShortcut } from './column-shortcuts';
export { KeyDispatcher, type KeyHandler, KeyRank, type PageClick } from './key-dispatcher';
export { isInTextEntry, isShortcut } from './keys';
