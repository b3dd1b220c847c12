import { inject, Injectable } from '@angular/core';
import { Subject } from 'rxjs';
import type { RelayJson } from '../records';
import { DataShareService } from './data-share.service';

export type JumpTarget = Pick<RelayJson, 'messageId' | 'conversationRefId'> & Partial<RelayJson>;

export interface JumpOptions {
  /** A column that is opening loads the page around the message, not its newest. */
  preferImmediateWindow?: boolean;
  suppressHighlight?: boolean;
}

export interface PendingFetchAndScrollRequest {
  readonly message: JumpTarget;
  readonly animate: boolean;
  readonly backgroundAnimate: boolean;
  readonly openThread: boolean;
  readonly options: JumpOptions;
}

/** Requests to show a message. Each waits until a column that can serve it takes it. */
@Injectable({ providedIn: 'root' })
export class MessageJumps {
  readonly fetchAndScrollToMessageInConvo$ = new Subject<PendingFetchAndScrollRequest>();

  private waiting: PendingFetchAndScrollRequest[] = [];

  constructor() {
    inject(DataShareService).signedOut$.subscribe(() => (this.waiting = []));
  }

  fetchAndScrollToMessage(
    message: JumpTarget,
    animate = true,
    backgroundAnimate = true,
    openThread = true,
    options: JumpOptions = {},
  ): void {
    const request = { message, animate, backgroundAnimate: backgroundAnimate && !options.suppressHighlight, openThread, options };
    this.waiting.push(request);
    this.fetchAndScrollToMessageInConvo$.next(request);
  }

  /** For the view of a thread. Without a message, or for the root, which it shows anyway, nothing is asked. */
  showInThread({ messageId: threadId, conversationRefId }: JumpTarget, messageId = threadId): void {
    if (messageId !== threadId) this.fetchAndScrollToMessage({ messageId, conversationRefId, threadId });
  }

  /** Takes the requests that the caller can serve, oldest first, and leaves the others waiting. */
  consumeFetchAndScrollRequests(canServe: (request: PendingFetchAndScrollRequest) => boolean): PendingFetchAndScrollRequest[] {
    const taken = this.waiting.filter(canServe);
    this.waiting = this.waiting.filter((request) => !taken.includes(request));
    return taken;
  }
}
