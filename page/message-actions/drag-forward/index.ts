/** What the other features may use of this one. */
export type { DragForwardHoverTarget, DragForwardSession, DropPoint } from './drag-records';
export { DragForwardService } from './drag-forward.service';
export { DragGesture, type DragStart, type Drop } from './drag-gesture';
export { DragOverlay } from './drag-overlay';
export { DropActions } from './drop-actions';
export { captionOfMessages } from './drag-captions';
