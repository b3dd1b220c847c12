const start = () => new Worker(new URL('../worker/db.worker', import.meta.url), { type: 'module' });

/** Begins with this module, which `main.ts` loads before all others: every start waits for what the worker reads. */
let first = 'Worker' in globalThis ? start() : undefined;

export function startTableWorker(): Worker {
  const worker = first ?? start();
  first = undefined;
  return worker;
}
