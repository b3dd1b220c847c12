import { signal, untracked } from '@angular/core';
import {
  isThreadAttachmentMessage,
  isTombstone,
  isUploadUnfinished,
  MessageContentType,
  type RelayJson,
  type Reply,
} from '@core/records';

const NONE: readonly RelayJson[] = [];

/** The messages attached to others, by the id of their root. Reading it is tracked as a signal. */
export class AttachmentIndex {
  private readonly byRootId = signal<ReadonlyMap<string, readonly RelayJson[]>>(new Map());

  /** The same list until one of them changes. */
  of(rootId: string): readonly RelayJson[] {
    return this.byRootId().get(rootId) ?? NONE;
  }

  /** Takes in a reply as it is now, whether or not that makes it an attachment. */
  put(reply: Reply): void {
    this.replace(reply, isFinishedAttachment(reply) ? [reply] : []);
  }

  remove(reply: Reply): void {
    this.replace(reply, []);
  }

  clear(): void {
    this.byRootId.set(new Map());
  }

  private replace({ threadId, messageId }: Reply, replacement: RelayJson[]): void {
    const held = untracked(() => this.of(threadId));
    const others = held.filter((attachment) => attachment.messageId !== messageId);
    if (replacement.length === 0 && others.length === held.length) return;
    this.byRootId.update((lists) => new Map(lists).set(threadId, [...others, ...replacement]));
  }
}

function isFinishedAttachment(reply: RelayJson): boolean {
  return (
    isThreadAttachmentMessage(reply) &&
    reply.contentType !== MessageContentType.reaction &&
    !isUploadUnfinished(reply) &&
    !isTombstone(reply)
  );
}
