import type { RelayJson } from '@core/records';
import { type Rows, TableName } from '../stores';
import type { AppDatabase } from './app-database';
import { deletionOperations } from './deletion-operations';
import { genericOperations } from './generic-operations';
import { holdingsOperations } from './holdings';
import { lookupOperations } from './lookup-operations';
import { messageOperations, type MessageSave, putMessages, saveMessages } from './message-operations';
import { type Reading, receiptOperations, saveReadings } from './receipt-operations';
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
    ...receiptOperations(db),
    ...threadOperations(db),
    ...lookupOperations(db),
    ...signalOperations(db),
    ...deletionOperations(db),
    ...holdingsOperations(db),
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

type Handler = (request: DbRequest) => unknown;
/** Answers several requests of one kind to one store in one transaction: all of them, or none. */
type Together = (db: AppDatabase, requests: DbRequest[], handler: Handler) => Promise<unknown[]>;

const inOneTransaction =
  (mode: 'r' | 'rw'): Together =>
  (db, requests, handler) =>
    db.transaction(mode, requests[0].dbName, () => Promise.all(requests.map(handler)));

const asOneWrite: Together = async (db, requests) => {
  const rows = requests.flatMap(({ payload }) => payload);
  await db.putRows(requests[0].dbName, rows);
  return [];
};

/** The small operations that come in floods. Most of what each costs is its transaction. */
const TOGETHER: Partial<Record<DbOperationType, Together>> = {
  get: inOneTransaction('r'),
  getMsgStatusListByMsgId: inOneTransaction('r'),
  bulkDelete: inOneTransaction('rw'),
  put: asOneWrite,
  bulkPut: asOneWrite,
  putMessages: async (db, requests) => [
    await putMessages(
      db,
      requests.flatMap(({ payload }) => payload as RelayJson[]),
    ),
  ],
  saveReading: async (db, requests) => {
    await saveReadings(db, requests as unknown as Reading[]);
    return [];
  },
  saveMessage: (db, requests) => saveMessages(db, requests as unknown as MessageSave[]),
};
const MOST_SHARING = 64;

/** Some writes of messages take their pending tasks and their draft along, so the requests to all of these keep one order. */
const SERVED_WITH: Partial<Record<TableName, TableName>> = {
  [TableName.pendingTaskDB]: TableName.messageDB,
  [TableName.draftDB]: TableName.messageDB,
};

/**
 * Serves the requests to one store strictly in their order, so that each sees what all earlier ones did. Small ones of one kind
 * that have piled up share a transaction.
 */
export function createDbServer(db: AppDatabase): (request: DbRequest) => Promise<unknown> {
  const queues = new Map<TableName, Waiting[]>();

  async function serveAll(store: TableName, queue: Waiting[]): Promise<void> {
    while (queue.length > 0) await serve(db, queue.splice(0, countSharing(queue)));
    queues.delete(store);
  }

  return (request) =>
    new Promise((resolve, reject) => {
      const store = SERVED_WITH[request.dbName] ?? request.dbName;
      const waiting = { request, resolve, reject };
      const queue = queues.get(store);
      if (queue) return void queue.push(waiting);
      const begun = [waiting];
      queues.set(store, begun);
      queueMicrotask(() => void serveAll(store, begun)); // after the rest of the same bundle
    });
}

function countSharing(queue: Waiting[]): number {
  const { operationType, dbName } = queue[0].request;
  if (!TOGETHER[operationType]) return 1;
  const isAlike = (next?: Waiting) => next?.request.operationType === operationType && next.request.dbName === dbName;
  let count = 1;
  while (count < MOST_SHARING && isAlike(queue[count])) count++;
  return count;
}

async function serve(db: AppDatabase, group: Waiting[]): Promise<void> {
  const { operationType, dbName } = group[0].request;
  try {
    const handler = createOperations(db, dbName)[operationType] as Handler | undefined;
    if (!handler) throw new Error(`Unknown database operation ${operationType}`);
    await db.ensureOpen();
    const requests = group.map(({ request }) => request);
    const together = requests.length > 1 ? TOGETHER[operationType] : undefined;
    const results = together ? await together(db, requests, handler) : [await handler(requests[0])];
    group.forEach((waiting, place) => waiting.resolve(results[place]));
  } catch (error) {
    if (group.length === 1) return group[0].reject(error);
    // Nothing of the group was kept. One by one, only the request at fault fails.
    for (const waiting of group) await serve(db, [waiting]);
  }
}
