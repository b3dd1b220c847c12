/** For all tests. On a busy machine honest work takes many times as long; a test that passes never waits until one of these ends. */
export const patience = { testTimeout: 300_000, hookTimeout: 300_000, expect: { poll: { timeout: 90_000 } } };
