import { type Observable, Subject } from 'rxjs';
import {
  generateThreadSortingId,
  type RelayJson,
  type ThreadFilter,
  type ThreadPage,
  type ThreadRecord,
  toThreadCriteria,
} from '@core/records';
import { type RowFields, TableName, threadRange } from '../../stores';
import type { Deletion } from '../../worker/deletion-operations';
import { WorkerTable } from '../worker-table';

const SAVE_FAILED = 'ThreadTable::Webworker Error occur while saving thread into db';
const PAGE_FAILED = 'ThreadTable:- error in getPaginatedThreads';

/** Reply threads, notes and tasks, each under the id of its root message. */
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

  /**
   * "put" stores a whole row, "update" sets fields of an existing one. A thread that carries its `ownerId` is sorted anew from
   * the fields given. Answers the row as it is stored afterwards.
   */
  save(thread: ThreadRecord, operation: 'put' | 'update'): Promise<ThreadRecord | undefined>;
  save(thread: RowFields<ThreadRecord>, operation: 'update'): Promise<ThreadRecord | undefined>;
  async save(thread: RowFields<ThreadRecord>, operation: 'put' | 'update'): Promise<ThreadRecord | undefined> {
    if (this.warnsOfNothing(thread && operation)) return undefined;
    const { ownerId, conversationRefId } = thread;
    const row =
      ownerId && conversationRefId ? { ...thread, sortingId: generateThreadSortingId({ ...thread, conversationRefId }) } : thread;
    const stored =
      operation === 'put'
        ? await this.write('saveThread', { payload: row as ThreadRecord }, SAVE_FAILED)
        : await this.updateRow(row, SAVE_FAILED);
    if (stored) this.changes$.next(stored);
    return stored;
  }

  /** Keeps a thread's copy of its root current. Does nothing for a message that has no thread, or is older than the copy. */
  async updateRootMessage(message: RelayJson, name: string): Promise<void> {
    const failureText = 'ThreadTable::Webworker Error occur while updating root message';
    const stored = await this.write('updateThreadRoot', { payload: { message, name } }, failureText);
    if (stored) this.changes$.next(stored);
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

  /** Announces what a deletion of messages did to their threads. */
  announceDeletion({ deletedThreadIds, changedThreads }: Deletion): void {
    for (const id of deletedThreadIds) this.deletions$.next(id);
    for (const thread of changedThreads) this.changes$.next(thread);
  }
}

function toPage(rows: Promise<ThreadRecord[]>, count: Promise<number> | false): Promise<ThreadPage | null> {
  return Promise.all([rows, count || undefined]).then(
    ([res, total]) => ({ res, total }),
    () => null,
  );
}
