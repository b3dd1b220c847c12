/*
 * Sends the shell file requests from a bare page and compares its answers with real files on disk:
 * downloads, opening, reading, and the conversion of videos and pictures. Samples are made with
 * ffmpeg, and results are checked with ffprobe and sharp. Answers are taken off the page's list
 * one by one, so each request has to be followed by its own nextOn before the next of its kind.
 */
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { copyFileSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import type { MediaCompressionRequest } from '@core/records';
import { encryptedAttachment, serve, temporaryFolder } from '../../shell/testing/fixtures';
import type { Program } from '../support/program';
import { nextOn, startBareShell } from './bare-shell';

/**
 * The data is a data URL, and base64 has no commas: "data:image/png;base64,AAAA" gives the bytes
 * of "AAAA".
 */
const bytesOf = ({ data }: { data: string }) => Buffer.from(data.split(',')[1], 'base64');

/**
 * Draws a test pattern, in the format that the file's extension names. The location is written so
 * that a test can see whether a conversion drops it, and the "file:" prefix makes ffmpeg take the
 * rest as a plain path, colons included.
 */
function makeSample(file: string, size: string, frames: number): string {
  execFileSync('ffmpeg', [
    '-v',
    'error',
    '-f',
    'lavfi',
    '-i',
    `testsrc=size=${size}`,
    '-frames:v',
    String(frames),
    '-metadata',
    'location=+52.5200+013.4050/',
    `file:${file}`,
  ]);
  return file;
}

/**
 * Only sends the request; the answer comes on compression:complete or compression:error. Fields in
 * file replace the defaults, and a request has no path unless file gives one.
 */
async function compress(program: Program, kind: 'video' | 'image', file: Partial<MediaCompressionRequest>) {
  const request = { messageId: 'm1', fileName: 'given name', threadId: 't1', ...file };
  await program.page.evaluate(([kind, request]) => bridge.send(`${kind}:compress`, request), [kind, request] as const);
}

describe('files', () => {
  it('saves a received file twice by way of a proxy, shows it, reads it again, and keeps payloads', async () => {
    const content = randomBytes(3_000_000);
    const { body, ...keys } = encryptedAttachment(content);
    // Answers every request with the encrypted body. The address below is under the reserved name
    // "example", which does not resolve, so the download can succeed only by way of this proxy.
    const proxy = await serve((_, response) => response.end(body));
    const url = 'http://storage.office.example/plan';
    const program = await startBareShell({ deployment: { otherOrigins: [url] }, env: { http_proxy: proxy } });
    const { page } = program;

    const request = { url, ...keys, properties: { filename: 'plan.pdf', downloadId: 'm1', srcPreview: false } };
    // The second round asks for the same name while the first file is still there, and so gets
    // "plan (1).pdf".
    for (const name of ['plan.pdf', 'plan (1).pdf']) {
      await page.evaluate((request) => bridge.send('download', request), request);
      const { uri } = await nextOn(program, 'download complete');
      expect([uri, readFileSync(uri).equals(content)]).toEqual([join(program.downloadsFolder, name), true]);
    }

    const filePath = join(program.downloadsFolder, 'plan.pdf');
    await page.evaluate((path) => bridge.send('showItemInFolder', path), filePath);
    // Program-like names, and a file without an extension whose folder merely looks like a PDF.
    // They give no error, yet they are shown in their folder instead of being opened.
    const programs = ['plan.pdf.exe', 'plan.desktop', 'my.pdf/plan'].map((name) => join(program.downloadsFolder, name));
    mkdirSync(join(program.downloadsFolder, 'my.pdf'));
    for (const path of programs) writeFileSync(path, '');
    const paths = [filePath, '/missing.pdf', '/missing.exe', ...programs];
    const errors = await page.evaluate((paths) => Promise.all(paths.map((path) => bridge.shell!.openPath(path))), paths);
    // openPath gives an empty string on success, so true stands for an error: only the two missing
    // files have one.
    expect(errors.map(Boolean)).toEqual([false, true, true, false, false, false]);
    expect(await program.state()).toMatchObject({ shownInFolder: [filePath, ...programs], opened: [filePath] });

    await page.locator('input').setInputFiles(filePath);
    const pathOfChosen = (input: HTMLInputElement) => bridge.getPathForFile(input.files![0]);
    expect(await page.locator('input').evaluate(pathOfChosen)).toBe(filePath);
    // A file made in the page has no place on disk, hence the empty path.
    expect(await page.evaluate(() => bridge.getPathForFile(new File([], 'pasted')))).toBe('');

    const read = { messageId: 'm2', filePath, contentType: 'application/pdf', layout: 'Note' };
    await page.evaluate(
      (read) => [read, { ...read, filePath: '/missing' }].forEach((each) => bridge.send('file-read', each)),
      read,
    );
    // What remains beside the data must equal the request. The data itself is an address that the
    // page can fetch.
    const { data, ...echoed } = await nextOn(program, 'file-read-complete');
    const fetched = await page.evaluate(async (address) => [...(await (await fetch(address)).bytes())], data);
    expect([echoed, Buffer.from(fetched).equals(content)]).toEqual([read, true]);
    expect((await nextOn(program, 'file-read-error')).messageId).toBe('m2');

    await page.evaluate(() => {
      bridge.send('save-message-payload', { id: 'message-payload-1', text: 'kept' });
      bridge.send('request-message-payload');
    });
    expect(await nextOn(program, 'message-payload-response')).toEqual({ data: [{ id: 'message-payload-1', text: 'kept' }] });
  });

  it('converts videos and pictures, and leaves nothing of them behind', async () => {
    const [folder, dataFolder] = [temporaryFolder(), temporaryFolder()];
    // Has to exist before the start: the check for an empty folder at the end covers this leftover
    // too.
    mkdirSync(join(dataFolder, 'conversions/of a killed run'), { recursive: true });
    const program = await startBareShell({ dataFolder });
    const answerTo = async (kind: 'video' | 'image', file: Partial<MediaCompressionRequest>) => {
      await compress(program, kind, file);
      return nextOn(program, 'compression:complete');
    };

    // A location that survived would add to the output, so the exact comparison below also shows
    // that it is gone.
    const probe = [
      '-v',
      'error',
      '-of',
      'csv=p=0',
      '-show_entries',
      'stream=codec_name,width,height,pix_fmt:format_tags=location',
    ];
    // The height is brought down to 480, and 480 × 16 / 9 = 853.3 becomes the even 854. The small
    // film is not enlarged, only cut from 301x201 to even sides, which yuv420p needs.
    for (const [size, form] of [
      ['1920x1080', 'h264,854,480,yuv420p'],
      ['301x201', 'h264,300,200,yuv420p'],
    ]) {
      // A leading dash, a colon, a space and a percent sign, all of which a command line or ffmpeg
      // could misread.
      const film = makeSample(join(folder, `-${size}: 100%.mp4`), size, 5);
      const video = await answerTo('video', { filePath: film, fileName: '../film.mp4', contentType: 'video/mp4' });
      expect(video).toMatchObject({ messageId: 'm1', threadId: 't1', mimeType: 'video/mp4', absoluteFilePath: film });
      writeFileSync(join(folder, 'result.mp4'), bytesOf(video));
      expect(execFileSync('ffprobe', [...probe, join(folder, 'result.mp4')], { encoding: 'utf8' }).trim()).toBe(form);
    }

    copyFileSync('e2e/shell/red-and-blue.heic', join(folder, 'photo.HEIC'));
    const heic = await answerTo('image', { filePath: join(folder, 'photo.HEIC'), mimeType: 'image/heic' });
    const bitmap = await answerTo('image', {
      filePath: makeSample(join(folder, 'photo.bmp'), '128x64', 1),
      mimeType: 'image/bmp',
    });
    // The name comes from the path, photo.HEIC or photo.bmp, and not from the "given name" in the
    // request.
    for (const picture of [heic, bitmap]) {
      expect(picture).toMatchObject({ fileName: 'photo.png', mimeType: 'image/png' });
      expect(await sharp(bytesOf(picture)).metadata()).toMatchObject({ format: 'png', width: 128, height: 64 });
    }
    // The first pixel is red. The size alone would also fit a blank picture.
    expect([...(await sharp(bytesOf(heic)).raw().toBuffer()).subarray(0, 3)]).toEqual([255, 0, 0]);

    // Without a path the picture comes from the clipboard. This has to run before the clipboard is
    // filled, as it expects the error.
    await compress(program, 'image', {});
    expect(await nextOn(program, 'compression:error')).toMatchObject({ messageId: 'm1', data: '' });
    await program.page.evaluate(async () => {
      const canvas = new OffscreenCanvas(30, 20);
      canvas.getContext('2d');
      await navigator.clipboard.write([new ClipboardItem({ 'image/png': await canvas.convertToBlob() })]);
    });
    // The part before the slash is dropped, the colon becomes an underscore, and a 36-character id
    // goes in front: "a/b:c" ends in "-b_c.png".
    const pasted = await answerTo('image', { fileName: 'a/b:c' });
    expect(pasted.fileName).toMatch(/^[0-9a-f-]{36}-b_c\.png$/);
    expect(await sharp(bytesOf(pasted)).metadata()).toMatchObject({ width: 30, height: 20 });

    const animation = makeSample(join(folder, 'moves.gif'), '32x32', 3);
    const photo = makeSample(join(folder, 'photo.jpg'), '128x64', 1);
    // To ffmpeg, photo%d.png can be a pattern that matches photo1.png. That file is a real
    // picture, so a misreading would yield a conversion instead of the unchanged text.
    for (const name of ['broken.mp4', 'broken.heic', 'photo%d.png']) writeFileSync(join(folder, name), 'no picture');
    copyFileSync(photo, join(folder, 'photo1.png'));
    // Playlists in ffmpeg's own format that name a real picture. Were they followed, the answer
    // would hold photo.jpg and not the bytes of the list.
    for (const name of ['list.png', 'list.mp4']) writeFileSync(join(folder, name), 'ffconcat version 1.0\nfile photo.jpg\n');
    for (const [kind, filePath] of [
      ...[animation, photo].map((path) => ['image', path] as const),
      ...['broken.mp4', 'list.mp4'].map((name) => ['video', join(folder, name)] as const),
      ...['broken.heic', 'list.png', 'photo%d.png'].map((name) => ['image', join(folder, name)] as const),
    ] as const) {
      // What is not converted comes back with its given name, given type and the very bytes of the
      // file.
      const unchanged = await answerTo(kind, { filePath, mimeType: 'given/type' });
      expect([unchanged.fileName, unchanged.mimeType, bytesOf(unchanged)]).toEqual([
        'given name',
        'given/type',
        readFileSync(filePath),
      ]);
    }
    await expect.poll(() => readdirSync(join(dataFolder, 'conversions'))).toEqual([]);
    expect(readdirSync(program.tempFolder).filter((name) => name.startsWith('velmora'))).toEqual([]);
  });

  it('sends a video as it is where the tools are missing, and says why', async () => {
    const filePath = makeSample(join(temporaryFolder(), 'film.mp4'), '64x64', 2);
    const program = await startBareShell({ env: { VELMORA_FFPROBE: '/nowhere/ffprobe' } });
    await compress(program, 'video', { filePath, fileName: 'film.mp4', mimeType: 'video/mp4' });
    expect(bytesOf(await nextOn(program, 'compression:complete'))).toEqual(readFileSync(filePath));
    // Read once without waiting, so the reason has to be in the log by the time the answer
    // arrives.
    expect(program.logs()).toContain('/nowhere/ffprobe is not installed');
  });
});
