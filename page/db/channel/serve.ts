/** The worker's end of a `WorkerChannel`. */

export interface Call<Request> {
  id: number;
  request: Request;
}

export type Answer =
  | ({ id: number } & ({ result: unknown } | { slice: unknown[] } | { error: { name: string; message: string } }))
  /** The number of a bundle, counted from 1, that could not be unpacked. Nothing in it was carried out. */
  | { unreadableBundle: number };

/** A long list travels in slices, since the page's thread unpacks each message in one go. */
const SLICE_LENGTH = 500;

export interface ServingPort<Request> {
  /** The data is null when it can't be unpacked, as when it is nested too deeply. */
  onmessage: ((event: MessageEvent<Call<Request>[] | null>) => void) | null;
  postMessage(answers: Answer[]): void;
}

/** Answers every call that arrives on the port, with its result or its failure. */
export function serve<Request>(port: ServingPort<Request>, handle: (request: Request) => Promise<unknown>): void {
  const post = inBundles<Answer>((answers) => port.postMessage(answers));
  let bundles = 0;
  port.onmessage = ({ data: calls }) => {
    bundles++;
    if (!calls) return post({ unreadableBundle: bundles });
    for (const { id, request } of calls) {
      handle(request)
        .then((result) => postResult(port, post, id, result))
        .catch((error: unknown) => post({ id, error: describe(error) }));
    }
  };
}

function postResult<Request>(port: ServingPort<Request>, post: (answer: Answer) => void, id: number, result: unknown): void {
  if (!Array.isArray(result)) return post({ id, result });
  let start = 0;
  for (; start + SLICE_LENGTH < result.length; start += SLICE_LENGTH) {
    port.postMessage([{ id, slice: result.slice(start, start + SLICE_LENGTH) }]);
  }
  post({ id, result: result.slice(start) });
}

/** What is posted within one turn travels together: one message for many costs little more than one for each. */
export function inBundles<Item>(post: (bundle: Item[]) => void): (item: Item) => void {
  let waiting: Item[] = [];
  return (item) => {
    if (waiting.push(item) > 1) return;
    queueMicrotask(() => {
      const bundle = waiting;
      waiting = [];
      post(bundle);
    });
  };
}

/** The name is that of the cause: Dexie reports a full disk inside an aborted transaction or a failed bulk write. */
function describe(error: unknown): { name: string; message: string } {
  const { name, message, inner, failures } = error as Error & { inner?: Error; failures?: Error[] };
  return { name: (inner ?? failures?.[0])?.name ?? name, message };
}
