import { answerDownload, type DownloadAnswer, type DownloadJob } from '../work/download';

/** Does a download worker's work in the page. Give it to `vi.stubGlobal` as `Worker`. */
export class DownloadWorker {
  onmessage?: (event: { data: DownloadAnswer }) => void;
  private readonly end = new AbortController();

  postMessage(job: DownloadJob): void {
    answerDownload(job, (data) => this.onmessage?.({ data }), this.end.signal);
  }

  terminate(): void {
    this.onmessage = undefined;
    this.end.abort();
  }
}
