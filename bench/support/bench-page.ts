import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { build } from 'esbuild';
import { chromium, type JSHandle } from 'playwright-core';
import { findBrowser } from '../../electron-stand-in/browser/installed-browser.mjs';

/**
 * Loads a module, with whatever it imports of the page, into an empty tab of the installed Chromium: for measuring one layer
 * by itself. The browser has a profile on the disk, as the program's has, and ends with the test.
 * What concerns the whole program is measured with the harness in `e2e/support/`.
 */
export async function openModule<Module>(file: string, workerFiles: string[] = []): Promise<JSHandle<Module>> {
  const server = await serveBundles([file, ...workerFiles]);
  const profile = await mkdtemp(join(tmpdir(), 'velmora-bench-'));
  const browser = await chromium.launchPersistentContext(profile, {
    executablePath: findBrowser(),
    args: ['--js-flags=--expose-gc'],
  });
  onTestFinished(async () => {
    await browser.close();
    server.close();
    await rm(profile, { recursive: true, force: true });
  });

  const [page] = browser.pages();
  await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
  return page.evaluateHandle<Module>(`import('/${basename(file, '.ts')}')`);
}

/** A bundle answers to its file's name in any folder, which is how the page's code asks for a worker. */
async function serveBundles(entryPoints: string[]): Promise<Server> {
  const { outputFiles } = await build({
    entryPoints,
    bundle: true,
    minify: true,
    format: 'esm',
    outdir: 'unwritten',
    write: false,
  });
  const bundles = new Map(outputFiles.map(({ path, contents }) => [basename(path, '.js'), contents]));
  const server = createServer((request, response) => {
    const bundle = bundles.get(basename(request.url ?? ''));
    response.writeHead(200, {
      'Content-Type': bundle ? 'text/javascript' : 'text/html',
      // An isolated page gets a finer clock.
      'Cross-Origin-Opener-Policy': 'same-origin',
      'Cross-Origin-Embedder-Policy': 'require-corp',
    });
    response.end(bundle ?? '<!doctype html>');
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return server;
}
