import type { Rows, TableName } from '../stores';
import type { AppDatabase } from './app-database';
import { deletionOperations } from './deletion-operations';
import { genericOperations } from './generic-operations';
import { lookupOperations } from './lookup-operations';
import { messageOperations, statusOperations } from './message-operations';
import { signalOperations } from './signal-operations';
import { threadOperations } from './thread-operations';

/**
 * The operation table: all that a worker can be asked. The page's side takes its types from here, so an operation that
 * doesn't exist, or an argument that doesn't fit, doesn't compile.
 */
export function createOperations<Row>(db: AppDatabase, dbName: TableName) {
  return {
    ...genericOperations<Row>(db, dbName),
    ...messageOperations(db),
    ...statusOperations(db),
    ...threadOperations(db),
    ...lookupOperations(db),
    ...signalOperations(db),
    ...deletionOperations(db),
  };
}

type DbOperations<Name extends TableName> = ReturnType<typeof createOperations<Rows[Name]>>;

export type DbOperationType = keyof DbOperations<TableName>;

/** The `query` and `payload` that an operation takes on a store. */
export type DbArguments<Name extends TableName, Type extends DbOperationType> =
  Parameters<DbOperations<Name>[Type]> extends [infer Arguments] ? Arguments : Record<string, never>;

export type DbResult<Name extends TableName, Type extends DbOperationType> = Awaited<ReturnType<DbOperations<Name>[Type]>>;

export interface DbRequest {
  operationType: DbOperationType;
  dbName: TableName;
  query?: unknown;
  payload?: unknown;
}

interface Waiting {
  request: DbRequest;
  resolve(result: unknown): void;
  reject(error: unknown): void;
}

/** The small operations that come in floods and touch only their own store. Most of what each costs is its transaction. */
const SHARED_MODES: Partial<Record<DbOperationType, 'r' | 'rw'>> = {
  get: 'r',
  getMsgStatusListByMsgId: 'r',
  saveMessage: 'rw',
  put: 'rw',
  bulkPut: 'rw',
  bulkDelete: 'rw',
};
const MOST_SHARING = 64;

/**
 * Serves requests strictly in their order, so that each sees what all earlier ones did. Small ones of one kind that have
 * piled up share a transaction.
 */
export function createDbServer(db: AppDatabase): (request: DbRequest) => Promise<unknown> {
  const queue: Waiting[] = [];
  let isServing = false;

  async function serveAll(): Promise<void> {
    isServing = true;
    while (queue.length > 0) await serve(db, queue.splice(0, countSharing(queue)));
    isServing = false;
  }

  return (request) =>
    new Promise((resolve, reject) => {
      queue.push({ request, resolve, reject });
      if (!isServing) void serveAll();
    });
}

function countSharing(queue: Waiting[]): number {
  const { operationType, dbName } = queue[0].request;
  if (!SHARED_MODES[operationType]) return 1;
  const isAlike = (next?: Waiting) => next?.request.operationType === operationType && next.request.dbName === dbName;
  let count = 1;
  while (count < MOST_SHARING && isAlike(queue[count])) count++;
  return count;
}

async function serve(db: AppDatabase, group: Waiting[]): Promise<void> {
  const { operationType, dbName } = group[0].request;
  try {
    const handler = createOperations(db, dbName)[operationType] as ((request: DbRequest) => unknown) | undefined;
    if (!handler) throw new Error(`Unknown database operation ${operationType}`);
    await db.ensureOpen();
    const runAll = () => Promise.all(group.map(({ request }) => handler(request)));
    const results = await (group.length > 1 ? db.transaction(SHARED_MODES[operationType]!, dbName, runAll) : runAll());
    group.forEach((waiting, place) => waiting.resolve(results[place]));
  } catch (error) {
    if (group.length === 1) return group[0].reject(error);
    // Nothing of the group was kept. One by one, only the request at fault fails.
    for (const waiting of group) await serve(db, [waiting]);
  }
}
