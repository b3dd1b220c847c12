/** What the other features may use of this one. */
export { MessageInfoModalComponent } from './message-info-modal.component';
export { MessageReactionModalComponent } from './message-reaction-modal.component';
export { ReactionStrip } from './reaction-strip';
