import { inject, Injectable } from '@angular/core';
import { Subject } from 'rxjs';
import type { RelayJson } from '../records';
import { DataShareService } from './data-share.service';

export type JumpTarget = Pick<RelayJson, 'messageId' | 'conversationRefId'> & Partial<RelayJson>;

export interface PendingFetchAndScrollRequest {
  readonly message: JumpTarget;
  /** Meant for the thread beside a picture, and not for a view of the same thread that the viewer covers. */
  readonly isForViewer: boolean;
}

/** Requests to show a message. Each waits until a column that can serve it takes it. */
@Injectable({ providedIn: 'root' })
export class MessageJumps {
  /** One more request is waiting. */
  readonly fetchAndScrollToMessageInConvo$ = new Subject<void>();

  private waiting: PendingFetchAndScrollRequest[] = [];

  constructor() {
    inject(DataShareService).signedOut$.subscribe(() => (this.waiting = []));
  }

  /** A reply is shown by a view of its thread, which this does not open. */
  fetchAndScrollToMessage(message: JumpTarget, isForViewer = false): void {
    this.waiting.push({ message, isForViewer });
    this.fetchAndScrollToMessageInConvo$.next();
  }

  /** For the view of a thread. Without a message, or for the root, which it shows anyway, nothing is asked. */
  showInThread({ messageId: threadId, conversationRefId }: JumpTarget, messageId = threadId, isForViewer = false): void {
    // What a view left waiting when it closed or turned to another thread would surprise the next one.
    this.consumeFetchAndScrollRequests(({ message }) => message.threadId === threadId && message.messageId !== threadId);
    if (messageId !== threadId) this.fetchAndScrollToMessage({ messageId, conversationRefId, threadId }, isForViewer);
  }

  /** Takes the requests that the caller can serve, oldest first, and leaves the others waiting. */
  consumeFetchAndScrollRequests(canServe: (request: PendingFetchAndScrollRequest) => boolean): PendingFetchAndScrollRequest[] {
    const taken = this.waiting.filter(canServe);
    this.waiting = this.waiting.filter((request) => !taken.includes(request));
    return taken;
  }
}
