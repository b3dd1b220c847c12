/** What the chat column may use of this feature. */
export { MessageActions } from './message-actions';
export { MessageDeletion } from './message-deletion';
export { MessageMenu } from './message-menu';
export { MessageOpeners } from './message-openers';
export { MessagePopovers } from './message-popovers';
export { MessageReactions } from './message-reactions';
