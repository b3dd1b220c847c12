export type Refusal =
  /** A bundle's signed pre-key was not signed by its identity. */
  | 'bad-signature'
  /** The identity key is another than the one remembered for this address. */
  | 'identity-changed'
  | 'no-session'
  /** The pre-key is used up, or never existed. */
  | 'unknown-pre-key'
  | 'bad-mac'
  /** The message's key is spent: it has been read before. */
  | 'repeated'
  /** Too many messages lie between the last one read and this one. */
  | 'too-far'
  | 'malformed';

/** The protocol refuses a message or a bundle. */
export class ProtocolError extends Error {
  override readonly name = 'ProtocolError';

  constructor(readonly reason: Refusal) {
    super(reason);
  }
}

export function isRefusal(error: unknown, reason: Refusal): boolean {
  return error instanceof ProtocolError && error.reason === reason;
}
