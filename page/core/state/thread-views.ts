import { inject, Injectable, signal } from '@angular/core';
import { Subject } from 'rxjs';
import type { RelayJson } from '../records';
import { DataShareService } from './data-share.service';

/** Asks for a thread to be shown. Whoever gets it decides where. */
export interface ThreadOpenRequest {
  root: RelayJson;
  /** A reply or attachment to show and highlight. Without one the thread lands where it would by itself. */
  jumpTo?: Pick<RelayJson, 'messageId'>;
  /** Opened from a list, a search or a notification: there is no message to go back to. */
  cameFromThreadList?: boolean;
}

/** One step on a path of threads that were opened from one another. */
export interface ThreadStackNode {
  /** Null for a thread that was opened from a conversation. */
  parentChatThreadId: string | null;
  childChatThreadId: string;
  /** The message to show when going back. */
  returnHighlightMessageId: string;
}

/** What the page knows about threads beyond their views: which one floats, and the ways back, by conversation id. */
@Injectable({ providedIn: 'root' })
export class ThreadViews {
  /** The root of the thread in the floating window, which writes it. */
  readonly floatingRoot = signal<RelayJson | null>(null);
  readonly floatCloseRequested$ = new Subject<void>();

  private readonly stacks = signal<ReadonlyMap<string, readonly ThreadStackNode[]>>(new Map());
  private readonly returnContexts = new Map<string, string>();

  constructor() {
    inject(DataShareService).signedOut$.subscribe(() => {
      this.stacks.set(new Map());
      this.returnContexts.clear();
    });
  }

  /** For whoever is about to show something that the floating window would cover. */
  closeFloat(): void {
    this.floatCloseRequested$.next();
  }

  addNodeToThreadsStack(conversationId: string, node: ThreadStackNode): void {
    this.changeStack(conversationId, (nodes) => [...nodes, node]);
  }

  /** Tracked as a signal. */
  topNodeOfThreadsStack(conversationId: string): ThreadStackNode | undefined {
    return this.stacks().get(conversationId)?.at(-1);
  }

  popNodeOfThreadsStack(conversationId: string): void {
    this.changeStack(conversationId, (nodes) => nodes.slice(0, -1));
  }

  clearThreadsStack(conversationId: string): void {
    this.changeStack(conversationId, () => []);
  }

  /** The root of the floating thread that was left for its conversation; without one the entry goes. */
  setThreadFloatReturnContext(conversationId: string, rootId: string | null): void {
    if (rootId) this.returnContexts.set(conversationId, rootId);
    else this.returnContexts.delete(conversationId);
  }

  consumeThreadFloatReturnContext(conversationId: string): string | undefined {
    const rootId = this.returnContexts.get(conversationId);
    this.returnContexts.delete(conversationId);
    return rootId;
  }

  private changeStack(conversationId: string, change: (nodes: readonly ThreadStackNode[]) => ThreadStackNode[]): void {
    this.stacks.update((stacks) => new Map(stacks).set(conversationId, change(stacks.get(conversationId) ?? [])));
  }
}
