import { type Answer, type Call, inBundles } from './serve';

/** As much of a `Worker` as a channel uses. */
export interface WorkerPort {
  onmessage: ((event: MessageEvent<Answer[]>) => void) | null;
  onerror: ((event: ErrorEvent) => void) | null;
  postMessage(calls: Call<unknown>[]): void;
  terminate(): void;
}

interface OpenCall {
  request: unknown;
  /** The number of the bundle in which it has left. */
  bundle?: number;
  slices: unknown[][];
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** Requests to one worker, each paired with its answer. The worker starts at the first request, and again after it has ended. */
export class WorkerChannel<Request> {
  private readonly openCalls = new Map<number, OpenCall>();
  private worker?: WorkerPort;
  private readonly post = inBundles<Call<Request>>((calls) => this.postOpen(calls));
  private lastId = 0;
  private lastBundle = 0;

  constructor(private readonly startWorker: () => WorkerPort) {}

  get isRunning(): boolean {
    return !!this.worker;
  }

  /** Has the worker ready for the first request. */
  begin(): void {
    this.worker ??= this.start();
  }

  send(request: Request): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const id = ++this.lastId;
      this.openCalls.set(id, { request, slices: [], resolve, reject });
      this.post({ id, request });
    });
  }

  /** Ends the worker at once; what it has not answered fails for the given reason. */
  stop(reason: Error): void {
    this.worker?.terminate();
    this.worker = undefined;
    for (const call of this.openCalls.values()) call.reject(reason);
    this.openCalls.clear();
  }

  /** Without the calls that were stopped meanwhile. One that can't travel fails alone. */
  private postOpen(calls: Call<Request>[]): void {
    const open = calls.filter(({ id }) => this.openCalls.has(id));
    if (open.length === 0) return;
    try {
      (this.worker ??= this.start()).postMessage(open);
      this.lastBundle++;
      for (const { id } of open) this.openCalls.get(id)!.bundle = this.lastBundle;
    } catch (error) {
      if (open.length > 1) return open.forEach((call) => this.postOpen([call]));
      this.openCalls.get(open[0].id)?.reject(error as Error);
      this.openCalls.delete(open[0].id);
    }
  }

  /** Only the request at fault fails. */
  private postApart(bundle: number): void {
    const calls = [...this.openCalls].filter(([, call]) => call.bundle === bundle);
    if (calls.length > 1) return calls.forEach(([id, { request }]) => this.postOpen([{ id, request: request as Request }]));
    for (const [id, call] of calls) {
      this.openCalls.delete(id);
      call.reject(new Error('The worker could not read the request.'));
    }
  }

  private start(): WorkerPort {
    const worker = this.startWorker();
    this.lastBundle = 0;
    worker.onmessage = ({ data }) => data.forEach((answer) => this.take(answer));
    worker.onerror = ({ message }) => this.stop(new Error(message || 'The worker could not be started.'));
    return worker;
  }

  private take(answer: Answer): void {
    if ('unreadableBundle' in answer) return this.postApart(answer.unreadableBundle);
    const call = this.openCalls.get(answer.id);
    if (!call) return;
    if ('slice' in answer) return void call.slices.push(answer.slice);

    this.openCalls.delete(answer.id);
    if ('error' in answer) call.reject(Object.assign(new Error(), answer.error));
    else call.resolve(call.slices.length > 0 ? ([] as unknown[]).concat(...call.slices, answer.result) : answer.result);
  }
}
