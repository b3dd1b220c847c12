/** Gives a worker its one job and ends it afterwards. The worker answers null when the job has failed. */
export function askWorker<Answer>(worker: Worker, job: object, signal?: AbortSignal): Promise<Answer> {
  return new Promise<Answer>((resolve, reject) => {
    const fail = () => reject(new Error('The file could not be processed'));
    signal?.throwIfAborted();
    signal?.addEventListener('abort', fail);
    worker.onerror = fail;
    worker.onmessage = ({ data }: MessageEvent<Answer | null>) => (data ? resolve(data) : fail());
    worker.postMessage(job);
  }).finally(() => worker.terminate());
}
