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

/** The request was given up because the database is being deleted. Nothing is wrong with the disk. */
export class DatabaseDeletedError extends Error {
  override readonly name = 'DatabaseDeletedError';

  constructor() {
    super('The database was deleted.');
  }
}
