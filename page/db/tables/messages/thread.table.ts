import { type Observable, Subject } from 'rxjs';
import { type RelayJson, type ThreadFilter, type ThreadPage, type ThreadRecord, toThreadCriteria } from '@core/records';
import { TableName, threadRange } from '../../stores';
import type { ThreadChanges, ThreadPreferences } from '../../worker/thread-rows';
import { WorkerTable } from '../worker-table';

const PAGE_FAILED = 'ThreadTable:- error in getPaginatedThreads';

/** Reply threads, notes and tasks, each under the id of its root message. Their rows follow the messages by themselves. */
export class ThreadTable extends WorkerTable<TableName.threadDB> {
  private readonly changes$ = new Subject<ThreadRecord>();
  private readonly deletions$ = new Subject<string>();

  constructor() {
    super(TableName.threadDB, 'ThreadTable');
  }

  /** The row as it is stored, after every change. */
  onThreadChange(): Observable<ThreadRecord> {
    return this.changes$.asObservable();
  }

  onThreadDelete(): Observable<string> {
    return this.deletions$.asObservable();
  }

  /** Stores how the person has filed a thread. Nothing happens when neither the thread nor its root is stored. */
  async file(id: string, preferences: ThreadPreferences): Promise<void> {
    const failureText = 'ThreadTable::Webworker Error occur while saving thread into db';
    this.announce(await this.write('fileThread', { query: { id }, payload: preferences }, failureText));
  }

  /** Null after a failure. */
  getThreadByID(id: string): Promise<ThreadRecord | null | undefined> {
    return this.attempt(
      'get',
      { query: { id } },
      `ThreadTable::Webworker Error occur while getting thread by id ${id} from db`,
      null,
    );
  }

  /** The replies of the threads, without their roots. */
  getMessageThreadBySrcMsgIds(threadIds: string[]): Promise<RelayJson[]> {
    const query = { threadIdList: threadIds };
    return this.attempt('getMessageThreadBySrcMsgIds', { query }, 'ThreadTableService: getMessageThreadBySrcMsgIds error:', []);
  }

  findConversationThreadCounts(conversationId: string): Promise<number> {
    const query = { convRefId: conversationId };
    return this.attempt('findConversationThreadCounts', { query }, 'ThreadTable:- error in findConversationThreadCounts', 0);
  }

  /** The conversation's threads just below the cursor, the least recent of them first; null after a failure. */
  findThreads(
    conversationId: string,
    cursor?: string | null,
    limit?: number,
    filter?: ThreadFilter | null,
    { withTotal = true } = {},
  ): Promise<ThreadPage | null> {
    const criteria = { ...toThreadCriteria(filter ?? {}), conversations: undefined };
    const all = threadRange(conversationId);
    const below = { ...all, upperBound: cursor || all.upperBound };
    return toPage(
      this.send('findThreadsBySortingId', { query: { ...criteria, sortingId: below, limit } }, PAGE_FAILED),
      withTotal && this.send('getCountBySortingId', { query: { ...criteria, sortingId: all } }, PAGE_FAILED),
    );
  }

  /** The threads of all conversations after the cursor, pinned first, then the most recent; null after a failure. */
  findAllThreads(
    cursor?: string | null,
    limit?: number,
    filter?: ThreadFilter | null,
    { withTotal = true } = {},
  ): Promise<ThreadPage | null> {
    const criteria = toThreadCriteria(filter ?? {});
    const sortingId = { upperFullBound: cursor ?? undefined };
    return toPage(
      this.send('getAllThreadsBySortingId', { query: { ...criteria, sortingId, limit } }, PAGE_FAILED),
      withTotal && this.send('getAllThreadsCountBySortingId', { query: criteria }, PAGE_FAILED),
    );
  }

  /** A failure is only logged, and nothing is announced then. */
  deleteThreadById(id: string): Promise<void> {
    return this.send('delete', { query: { id } }, 'ThreadTable:- error during delete thread').then(
      () => this.deletions$.next(id),
      () => undefined,
    );
  }

  /** Answers their number; they are not announced. */
  deleteThreads(conversationId: string): Promise<number> {
    const query = { sortingId: threadRange(conversationId) };
    return this.attempt('deleteThreadsByConvoId', { query }, 'ThreadTable:- error during delete threads', 0);
  }

  /** Removes the threads of which neither the root nor a reply is stored. */
  deleteStaleThreads(): Promise<{ scanned: number; deleted: number }> {
    return this.send('deleteStaleThreads', {}, 'DbMigrationService:- error during migrateTo_v8 cleanup');
  }

  /** For the table of messages, whose changes renew the threads as well. */
  announce(changes: ThreadChanges | undefined): void {
    for (const id of changes?.deletedThreadIds ?? []) this.deletions$.next(id);
    for (const thread of changes?.changedThreads ?? []) this.changes$.next(thread);
  }
}

function toPage(rows: Promise<ThreadRecord[]>, count: Promise<number> | false): Promise<ThreadPage | null> {
  return Promise.all([rows, count || undefined]).then(
    ([res, total]) => ({ res, total }),
    () => null,
  );
}
