/** What the chat column may use of this feature. */
export { DragLayer } from './drag/drag-layer';
export { DragSelection } from './drag/drag-selection';
export { DropTargets } from './drag/drop-targets';
export { MessageDrag } from './drag/message-drag';
export { MessageActions } from './message-actions';
export { MessageDeletion } from './message-deletion';
export { MessageMenu } from './message-menu';
export { MessageOpeners } from './message-openers';
export { MessagePopovers } from './message-popovers';
export { MessageReactions } from './message-reactions';
