const start = () => new Worker(new URL('../worker/db.worker', import.meta.url), { type: 'module' });

/** Begins with this module, which `main.ts` loads before all others: every start waits for what the worker reads. */
let first = 'Worker' in globalThis ? start() : undefined;
// Until somebody has taken it, nobody else would learn that it could not be loaded.
if (first) first.onerror = () => (first = undefined);

export function startTableWorker(): Worker {
  const worker = first ?? start();
  first = undefined;
  return worker;
}
