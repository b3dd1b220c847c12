import type { ThreadRecord } from '../message/thread';

/** Where a thread stands in every list of threads. */
export interface ThreadRank {
  pinned: number;
  lastMsgUpdateTime: number;
  modifiedAt: number;
  sortingId: string;
}

/** Read from the end, since the conversation's id has dashes of its own. */
export function threadRankOf(sortingId = ''): ThreadRank {
  const [pinned = 0, lastMsgUpdateTime = 0, modifiedAt = 0] = sortingId
    .split('-')
    .slice(-3)
    .map((part) => Number(part) || 0);
  return { pinned, lastMsgUpdateTime, modifiedAt, sortingId };
}

/** Below zero when `a` comes first: pinned threads, then the newest. */
export function compareThreadRanks(a: ThreadRank, b: ThreadRank): number {
  const byText = Number(b.sortingId > a.sortingId) - Number(b.sortingId < a.sortingId);
  return b.pinned - a.pinned || b.lastMsgUpdateTime - a.lastMsgUpdateTime || b.modifiedAt - a.modifiedAt || byText;
}

export function comesAfter(sortingId: string | undefined, other: string | undefined): boolean {
  return compareThreadRanks(threadRankOf(sortingId), threadRankOf(other)) > 0;
}

export function inThreadOrder<Thread extends Pick<ThreadRecord, 'sortingId'>>(threads: Iterable<Thread>): Thread[] {
  return [...threads]
    .map((thread) => ({ thread, rank: threadRankOf(thread.sortingId) }))
    .sort((a, b) => compareThreadRanks(a.rank, b.rank))
    .map(({ thread }) => thread);
}
