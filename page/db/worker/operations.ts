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

/** Serves requests strictly one after another, so that each sees what all earlier ones did. */
export function createDbServer(db: AppDatabase): (request: DbRequest) => Promise<unknown> {
  let previous: Promise<unknown> = Promise.resolve();
  return (request) => {
    const answer = previous.then(() => run(db, request));
    previous = answer.catch(() => undefined);
    return answer;
  };
}

async function run(db: AppDatabase, request: DbRequest): Promise<unknown> {
  const handler = createOperations(db, request.dbName)[request.operationType] as ((request: DbRequest) => unknown) | undefined;
  if (!handler) throw new Error(`Unknown database operation ${request.operationType}`);
  await db.ensureOpen();
  return handler(request);
}
