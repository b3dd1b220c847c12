/** Downloads the one file that it is asked for; see attachment-transfer.ts. */
import { answerDownload, type DownloadJob } from './download';

onmessage = ({ data }: MessageEvent<DownloadJob>) => answerDownload(data, (answer) => postMessage(answer));
