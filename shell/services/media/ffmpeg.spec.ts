import { type ProbedStream, transcodingOptions } from './ffmpeg';

describe('transcodingOptions', () => {
  it.each<[string, Omit<ProbedStream, 'codec_type'>, string]>([
    ['landscape at a high rate', { width: 1920, height: 1080, bit_rate: '8000000' }, '-b:v 2000k -filter:v scale=-2:480'],
    ['portrait at a low rate', { width: 1080, height: 1920, bit_rate: '1500000' }, '-filter:v scale=480:-2'],
    ['portrait stored on its side', { width: 1920, height: 1080, side_data_list: [{ rotation: -90 }] }, '-filter:v scale=480:-2'],
    ['small, of unknown rate', { width: 640, height: 360 }, '-filter:v crop=trunc(iw/2)*2:trunc(ih/2)*2'],
  ])('%s', (_, stream, limits) => {
    expect(transcodingOptions({ codec_type: 'video', ...stream }).join(' ')).toBe(
      `-map_metadata:g -1 -vcodec libx264 -preset veryfast ${limits} -pix_fmt yuv420p`,
    );
  });
});
