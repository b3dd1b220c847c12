/** The worker's end of a `WorkerChannel`. */

export interface Call<Request> {
  id: number;
  request: Request;
}

export type Answer = { id: number } & ({ result: unknown } | { slice: unknown[] } | { error: { name: string; message: string } });

/** A long list travels in slices, since the page's thread unpacks each message in one go. */
const SLICE_LENGTH = 500;

export interface ServingPort<Request> {
  onmessage: ((event: MessageEvent<Call<Request>>) => void) | null;
  postMessage(answer: Answer): void;
}

/** Answers every call that arrives on the port, with its result or its failure. */
export function serve<Request>(port: ServingPort<Request>, handle: (request: Request) => Promise<unknown>): void {
  port.onmessage = ({ data: { id, request } }) => {
    handle(request)
      .then((result) => postResult(port, id, result))
      .catch((error: unknown) => port.postMessage({ id, error: describe(error) }));
  };
}

function postResult<Request>(port: ServingPort<Request>, id: number, result: unknown): void {
  if (!Array.isArray(result)) return port.postMessage({ id, result });
  let start = 0;
  for (; start + SLICE_LENGTH < result.length; start += SLICE_LENGTH) {
    port.postMessage({ id, slice: result.slice(start, start + SLICE_LENGTH) });
  }
  port.postMessage({ id, result: result.slice(start) });
}

/** The name is that of the cause: Dexie reports a full disk inside an aborted transaction or a failed bulk write. */
function describe(error: unknown): { name: string; message: string } {
  const { name, message, inner, failures } = error as Error & { inner?: Error; failures?: Error[] };
  return { name: (inner ?? failures?.[0])?.name ?? name, message };
}
