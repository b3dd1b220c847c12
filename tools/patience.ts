/** Where several tests, or people, share the machine, honest work takes many times as long. A test that passes never waits so long. */
export const LONG_PATIENCE = { testTimeout: 300_000, hookTimeout: 300_000, expect: { poll: { timeout: 90_000 } } };

/** A broken unit test answers within seconds, unless VELMORA_PATIENT=1 says that the machine is busy, as `npm test` does. */
export const patience = process.env['VELMORA_PATIENT']
  ? LONG_PATIENCE
  : { testTimeout: 10_000, hookTimeout: 10_000, expect: { poll: { timeout: 5000 } } };
