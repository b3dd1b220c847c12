import { execFile } from 'node:child_process';
import { createCipheriv, randomBytes } from 'node:crypto';
import { createReadStream, createWriteStream, readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { promisify } from 'node:util';
import { nextOn, startBareShell } from '../e2e/shell/bare-shell';
import { serve, temporaryFolder } from '../shell/testing/fixtures';
import { report } from './support/figures';
import { timed } from './support/timing';

const MEGABYTE = 1024 * 1024;
const SIZE_IN_MEGABYTES = 1024;
const MOST_MEMORY_IN_MEGABYTES = 256;

/** The same work in a process of its own, with nothing around it: fetch, decipher, write. Prints its milliseconds. */
const PLAIN_COPY = `const [url, key, iv, file] = process.argv.slice(1);
  const decipher = crypto.createDecipheriv('aes-256-gcm', Buffer.from(key, 'hex'), Buffer.from(iv, 'hex'));
  const deciphering = async function* (chunks) { for await (const chunk of chunks) yield decipher.update(chunk); };
  const start = performance.now();
  http.get(url, (body) => stream.pipeline(body, deciphering, fs.createWriteStream(file), () => console.log(performance.now() - start)));`;

it('decrypts and saves 1 GB', async () => {
  const folder = temporaryFolder();
  const [stored, copy] = [join(folder, 'stored'), join(folder, 'copy')];
  const [key, iv] = [randomBytes(32), randomBytes(12)];
  await pipeline(encryptedFile(key, iv), createWriteStream(stored));
  const url = await serve((_, response) =>
    createReadStream(stored).pipe(response.setHeader('content-length', statSync(stored).size)),
  );

  const options = [url, key.toString('hex'), iv.toString('hex'), copy];
  const bare = Number((await promisify(execFile)(process.execPath, ['--eval', PLAIN_COPY, ...options])).stdout);
  rmSync(copy);

  const program = await startBareShell({ deployment: { otherOrigins: [url] } });
  program.page.setDefaultTimeout(600_000);
  const { pid } = await program.state();
  const memoryAtRest = peakMemoryOf(pid);
  const properties = { filename: 'large.bin', downloadId: 'm1', srcPreview: false };
  const request = { url, attachmentKey: key.toString('base64'), attachmentIV: iv.toString('base64'), properties };
  const cost = await timed(async () => {
    await program.page.evaluate((request) => bridge.send('download', request), request);
    await nextOn(program, 'download complete');
  });

  report('Download', [{ name: '1 GB decrypted and saved, the page told of every chunk', cost, bare }]);
  const speed = (milliseconds: number) => `${((SIZE_IN_MEGABYTES * 1000) / milliseconds).toFixed(0)} MB/s`;
  const memory = peakMemoryOf(pid);
  process.stdout.write(
    `${speed(cost)} beside ${speed(bare)}; the shell's memory: ${memory} MB at its peak, ${memoryAtRest} MB before\n`,
  );
  expect(statSync(join(program.downloadsFolder, 'large.bin')).size).toBe(SIZE_IN_MEGABYTES * MEGABYTE);
  expect(memory).toBeLessThan(MOST_MEMORY_IN_MEGABYTES);
});

function* encryptedFile(key: Buffer, iv: Buffer): Generator<Buffer> {
  const cipher = createCipheriv('aes-256-gcm', key, iv);
  const block = randomBytes(MEGABYTE);
  for (let count = 0; count < SIZE_IN_MEGABYTES; count++) yield cipher.update(block);
  yield Buffer.concat([cipher.final(), cipher.getAuthTag()]);
}

/** Megabytes. */
function peakMemoryOf(pid: number): number {
  return Math.round(Number(/VmHWM:\s*(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]) / 1024);
}
