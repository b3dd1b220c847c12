/** Between 0 and 1. */
export type OnShareDone = (share: number) => void;

/** Gives a worker its one job and ends it afterwards. */
export function askWorker<Answer extends object>(
  worker: Worker,
  job: object,
  signal?: AbortSignal,
  onShareDone?: OnShareDone,
): Promise<Answer> {
  return answerOf<Answer>(worker, job, signal, onShareDone).finally(() => worker.terminate());
}

/** The worker answers null when the job has failed, and before that it may tell how far it is. */
export function answerOf<Answer extends object>(
  worker: Worker,
  job: object,
  signal?: AbortSignal,
  onShareDone?: OnShareDone,
): Promise<Answer> {
  return new Promise<Answer>((resolve, reject) => {
    const fail = () => reject(new Error('The file could not be processed'));
    signal?.throwIfAborted();
    signal?.addEventListener('abort', fail);
    worker.onerror = fail;
    worker.onmessage = ({ data }: MessageEvent<Answer | number | null>) => {
      if (typeof data === 'number') onShareDone?.(data);
      else if (data) resolve(data);
      else fail();
    };
    worker.postMessage(job);
  });
}
