import type { OutputRef, ViewContainerRef } from '@angular/core';
import type { ThreadOpenRequest } from '@core/state/thread-views';

/** Makes the view of a thread for the viewer. Threads stand above the viewer, so they come by this name. */
export abstract class ThreadPanel {
  /** Null for a thread whose conversation this device doesn't know. */
  abstract attach(container: ViewContainerRef, shell: 'modal', request: ThreadOpenRequest): ThreadPanelView | null;
}

export interface ThreadPanelView {
  readonly host: {
    /** The view asks for another thread. */
    updateUiInfoOnMessageRepliesClick: OutputRef<ThreadOpenRequest>;
    /** The view asks to be closed. */
    updateUiInfoOnThirdColClose: OutputRef<void>;
  };
  /** False, and nothing changes, for an unknown conversation. */
  show(request: ThreadOpenRequest): boolean;
  focus(): void;
  destroy(): void;
}
