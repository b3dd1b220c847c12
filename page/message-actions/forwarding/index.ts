/** What the other features may use of this one. */
export { ForwardDialog, type ForwardModalResult } from './forward-dialog';
export { MessageForwardService } from './message-forward.service';
