/** There is no media row under the id. */
export class DataNotFoundError extends Error {
  override readonly name = 'DataNotFoundError';
  readonly status = 404;

  constructor(message = 'Data not found.') {
    super(message);
  }
}

/** The media row holds no bytes. */
export class InvalidBlobError extends Error {
  override readonly name = 'InvalidBlobError';
  readonly status = 400;

  constructor(message = 'Invalid Blob data.') {
    super(message);
  }
}

/** Whoever finds the disk full first is only told that the transaction was aborted. */
export function isDiskFull(error: unknown): boolean {
  return error instanceof Error && ['QuotaExceededError', 'AbortError'].includes(error.name);
}

/** The message was deleted before its change could be stored. Nothing is wrong with the disk. */
export class MessageDeletedError extends Error {
  override readonly name = 'MessageDeletedError';

  constructor() {
    super('The message was deleted.');
  }
}

/** What comes from the worker is an error of that name. */
export function isOfDeletedMessage(error: unknown): boolean {
  return error instanceof Error && error.name === 'MessageDeletedError';
}

/** For a `catch`: whoever's change came too late has nothing left to do. */
export function unlessDeleted(error: unknown): undefined {
  if (!isOfDeletedMessage(error)) throw error;
}

/** The request was given up because the database is being deleted. Nothing is wrong with the disk. */
export class DatabaseDeletedError extends Error {
  override readonly name = 'DatabaseDeletedError';

  constructor() {
    super('The database was deleted.');
  }
}
