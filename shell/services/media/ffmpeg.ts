import { execFile } from 'node:child_process';
import { resolve } from 'node:path';
import { eLogger } from '../../configuration/logger';

export const videoSetting = {
  /** Pixels of the shorter side. */
  maxResolution: 480,
  /** Kilobits per second. */
  maxBitRate: 2000,
} as const;

/** Set at start-up; a bare name is looked up on the PATH. */
export const ffmpeg = { ffmpegPath: 'ffmpeg', ffprobePath: 'ffprobe' };

export interface ProbedStream {
  codec_type: string;
  width: number;
  height: number;
  bit_rate?: string;
  side_data_list?: { rotation?: number }[];
}

export interface VideoMetadata {
  video: ProbedStream;
  audio?: ProbedStream;
  /** Seconds. */
  duration: number;
}

export async function getVideoMetadata(path: string, signal?: AbortSignal): Promise<VideoMetadata> {
  const output = await run(ffmpeg.ffprobePath, ['-of', 'json', '-show_streams', '-show_format', ...inputOptions(path)], signal);
  const { streams, format } = JSON.parse(output) as { streams?: ProbedStream[]; format?: { duration?: string } };
  if (!streams || !format?.duration) throw new Error('Fail to parse metadata');
  const video = streams.find((stream) => stream.codec_type === 'video');
  if (!video) throw new Error('No video stream found');
  return { video, audio: streams.find((stream) => stream.codec_type === 'audio'), duration: Number(format.duration) };
}

/** In the colours that phones play, no other size can be written. */
const TO_EVEN_SIZES = 'crop=trunc(iw/2)*2:trunc(ih/2)*2';

/** The options that bring a video stream within the limits and into a form that phones play, without where and by whom it was taken. */
export function transcodingOptions({ width, height, bit_rate, side_data_list }: ProbedStream): string[] {
  const { maxResolution, maxBitRate } = videoSetting;
  // A phone stores an upright video lying on its side; ffmpeg turns it before it scales.
  const isTurned = !!side_data_list?.some(({ rotation = 0 }) => Math.abs(rotation) % 180 === 90);
  const isPortrait = isTurned ? height < width : width < height;
  const scale = isPortrait ? `scale=${maxResolution}:-2` : `scale=-2:${maxResolution}`;
  return [
    '-map_metadata:g',
    '-1',
    '-vcodec',
    'libx264',
    '-preset',
    'veryfast',
    ...(Number(bit_rate) > maxBitRate * 1000 ? ['-b:v', `${maxBitRate}k`] : []),
    '-filter:v',
    Math.min(width, height) > maxResolution ? scale : TO_EVEN_SIZES,
    // A film in HDR has finer shades, a screen recording may have finer colours, and phones play neither.
    '-pix_fmt',
    'yuv420p',
  ];
}

/** The output's extension chooses its format. */
export async function convert(source: string, output: string, options: string[], signal?: AbortSignal): Promise<void> {
  eLogger.info('ffmpeg started. command:', ffmpeg.ffmpegPath, ...options);
  await run(ffmpeg.ffmpegPath, ['-nostdin', ...inputOptions(source), ...options, asFile(output)], signal);
}

/**
 * ffmpeg goes by a file's content, and some formats are mere lists of other files: a text called "photo.png" would send a
 * picture of its writer's choice.
 */
// prettier-ignore
const SELF_CONTAINED_FORMATS = [
  'mov', 'matroska', 'avi', 'mpegts', 'mpeg', 'mpegvideo', 'm4v', 'h264', 'hevc', 'flv', 'asf', 'ogg', 'gif', 'apng', 'ico',
  ...['png', 'jpeg', 'webp', 'bmp', 'tiff', 'jpegxl', 'j2k', 'psd', 'qoi', 'pam', 'ppm'].map((picture) => `${picture}_pipe`),
  'image2',
];

const inputOptions = (path: string) => ['-format_whitelist', SELF_CONTAINED_FORMATS.join(), '-i', asFile(path)];

/** Keeps a name from being read as an option or as an address of another protocol. */
const asFile = (path: string) => `file:${resolve(path)}`;

function run(tool: string, options: string[], signal?: AbortSignal): Promise<string> {
  return new Promise((resolve, reject) => {
    execFile(
      tool,
      ['-v', 'error', ...options],
      { signal, killSignal: 'SIGKILL', windowsHide: true },
      (error, output, complaints) => {
        if (!error) resolve(output);
        else if (error.code === 'ENOENT') reject(new Error(`${tool} is not installed`));
        else reject(new Error(`${tool} failed: ${complaints.trim().split('\n').at(-1)}`));
      },
    );
  });
}
