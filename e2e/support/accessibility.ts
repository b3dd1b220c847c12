import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import type { Page } from 'playwright-core';

interface Violation {
  id: string;
  impact: string;
  nodes: { html: string }[];
}

/** What keeps people out of the screen as it stands, in light and in dark. */
export async function barriersIn(page: Page): Promise<string[]> {
  const found: string[] = [];
  await page.evaluate(await readFile(createRequire(import.meta.url).resolve('axe-core'), 'utf8'));
  for (const colorScheme of ['light', 'dark'] as const) {
    await page.emulateMedia({ colorScheme, reducedMotion: 'reduce' });
    const violations = await page.evaluate<Violation[]>(`axe.run().then(({ violations }) => violations)`);
    for (const { id, impact, nodes } of violations)
      if (/serious|critical/.test(impact)) found.push(...nodes.map(({ html }) => `${colorScheme}: ${id}: ${html.slice(0, 200)}`));
  }
  await page.emulateMedia({ colorScheme: null, reducedMotion: null });
  return found;
}
