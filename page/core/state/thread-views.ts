import { inject, Injectable } from '@angular/core';
import { filter, firstValueFrom, merge, Subject, timer } from 'rxjs';
import { DataShareService } from './data-share.service';
import type { JumpOptions, JumpTarget } from './message-jumps';

/** One step on a path of threads that were opened from one another. */
export interface ThreadStackNode {
  parentChatThreadId: string;
  childChatThreadId: string;
  cameFromThreadList: boolean;
  returnHighlightMessageId: string;
}

export interface PendingThreadJump {
  message: JumpTarget;
  registeredAt: number;
  options: JumpOptions;
}

/** What outlives a thread's view: the way back from it, whether it is ready, and a jump that waits for it. */
@Injectable({ providedIn: 'root' })
export class ThreadViews {
  private readonly stacks = new Map<string, ThreadStackNode[]>();
  private readonly returnContexts = new Map<string, object>();
  private readonly ready = new Set<string>();
  private readonly jumps = new Map<string, PendingThreadJump>();
  private readonly becameReady$ = new Subject<string>();

  constructor() {
    inject(DataShareService).signedOut$.subscribe(() => {
      for (const held of [this.stacks, this.returnContexts, this.ready, this.jumps]) held.clear();
    });
  }

  addNodeToThreadsStack(
    conversationId: string,
    parentChatThreadId: string,
    childChatThreadId: string,
    cameFromThreadList: boolean,
    returnHighlightMessageId = childChatThreadId,
  ): void {
    const node = { parentChatThreadId, childChatThreadId, cameFromThreadList, returnHighlightMessageId };
    this.stacks.set(conversationId, [...(this.stacks.get(conversationId) ?? []), node]);
  }

  topNodeOfThreadsStack(conversationId: string): ThreadStackNode | undefined {
    return this.stacks.get(conversationId)?.at(-1);
  }

  popNodeOfThreadsStack(conversationId: string): void {
    this.stacks.get(conversationId)?.pop();
  }

  clearThreadsStack(conversationId: string): void {
    this.stacks.delete(conversationId);
  }

  /** Where a floating thread returns to when it closes; without a context the entry goes. */
  setThreadFloatReturnContext(key: string, context?: object): void {
    if (context) this.returnContexts.set(key, context);
    else this.returnContexts.delete(key);
  }

  hasThreadFloatReturnContext(key: string): boolean {
    return this.returnContexts.has(key);
  }

  consumeThreadFloatReturnContext(key: string): object | undefined {
    return take(this.returnContexts, key);
  }

  notifyThreadViewReady(conversationId: string, threadId: string): void {
    this.ready.add(threadKey(conversationId, threadId));
    this.becameReady$.next(threadKey(conversationId, threadId));
  }

  /** Resolves when the view is ready or the time is up; never rejects. */
  async waitForThreadViewReady(conversationId: string, threadId: string, timeoutMs = 800): Promise<void> {
    const key = threadKey(conversationId, threadId);
    if (!this.ready.has(key))
      await firstValueFrom(merge(this.becameReady$.pipe(filter((other) => other === key)), timer(timeoutMs)));
  }

  clearThreadViewReady(conversationId: string, threadId: string): void {
    this.ready.delete(threadKey(conversationId, threadId));
  }

  setPendingThreadJump(conversationId: string, threadId: string, message: JumpTarget, options: JumpOptions = {}): void {
    this.jumps.set(threadKey(conversationId, threadId), { message, registeredAt: Date.now(), options });
  }

  peekPendingThreadJump(conversationId: string, threadId: string): PendingThreadJump | undefined {
    return this.jumps.get(threadKey(conversationId, threadId));
  }

  consumePendingThreadJump(conversationId: string, threadId: string): PendingThreadJump | undefined {
    return take(this.jumps, threadKey(conversationId, threadId));
  }

  /** A closing view names the time it opened, so that it leaves a jump meant for its successor. */
  clearPendingThreadJump(conversationId: string, threadId: string, { ifRegisteredBefore = Infinity } = {}): void {
    const jump = this.peekPendingThreadJump(conversationId, threadId);
    if (jump && jump.registeredAt <= ifRegisteredBefore) this.jumps.delete(threadKey(conversationId, threadId));
  }
}

function threadKey(conversationId: string, threadId: string): string {
  return `${conversationId}::${threadId}`;
}

function take<Value>(map: Map<string, Value>, key: string): Value | undefined {
  const value = map.get(key);
  map.delete(key);
  return value;
}
