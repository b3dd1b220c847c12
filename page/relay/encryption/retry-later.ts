/** The work cannot be judged now, because a look-up got no answer. It is kept and tried again. */
export class RetryLater extends Error {
  override readonly name = 'RetryLater';
}
