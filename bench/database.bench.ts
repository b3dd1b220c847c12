import type { JSHandle } from 'playwright-core';
import type * as InPage from './database/in-page';
import { openModule } from './support/bench-page';
import { type Figure, report } from './support/figures';
import { median } from './support/timing';

type Store = JSHandle<typeof InPage>;

const SIZES = [1000, 20_000, 200_000];

test('the local database stays fast however much it holds', async () => {
  const [store, smallest] = await Promise.all([openStore(), openStore()]);
  await smallest.evaluate((db, size) => db.growTo(size), SIZES[0]);

  for (const size of SIZES) {
    await store.evaluate((db, size) => db.growTo(size), size);
    const build = await store.evaluate((db) => db.measureSearchBuild());
    const search = await store.evaluate((db) => db.measureSearch());
    const holdGoals = [{ atMost: 50 }];
    report(`${size.toLocaleString('en')} messages`, [
      await pageOfMessages('newest', store, smallest),
      await pageOfMessages('middle', store, smallest),
      { name: 'unread counts of 2,000 conversations', ...(await store.evaluate((db) => db.measureUnreadCounts())) },
      { name: 'search indexes built', cost: build.cost, bare: search.bare },
      { name: 'search for two letters', ...search },
      { name: 'one message saved', ...(await store.evaluate((db) => db.measureSave())) },
      { name: '2,000 saved together', ...(await store.evaluate((db) => db.measureBulkSave())) },
      { name: 'thread held while indexing', cost: build.hold, goals: holdGoals },
      { name: 'thread held by the other work', cost: await store.evaluate((db) => db.measureHold()), goals: holdGoals },
    ]);
  }

  const { cost, ...deletion } = await store.evaluate((db) => db.deleteWhileBusy());
  report('Signing out', [{ name: 'all deleted while the workers are busy', cost }]);
  expect(deletion).toEqual({ isDeleted: true, rowsLeft: 0 });
});

function openStore(): Promise<Store> {
  return openModule('bench/database/in-page.ts', ['page/db/worker/db.worker.ts', 'page/db/search/search.worker.ts']);
}

/** The smallest store is read in turns with the other, so that the two are compared under the same load. */
async function pageOfMessages(place: 'newest' | 'middle', store: Store, smallest: Store): Promise<Figure> {
  const measure = (from: Store) => from.evaluate((db, place) => db.measurePage(place), place);
  const rounds = [];
  for (let round = 0; round < 15; round++) rounds.push({ ...(await measure(store)), small: (await measure(smallest)).cost });

  const bare = median(rounds.map((round) => round.bare));
  const goals = [
    { rule: 'bare + 2 ms', atMost: bare + 2 },
    { rule: '1.5 × at 1,000', atMost: 1.5 * median(rounds.map((round) => round.small)) },
  ];
  return { name: `page of 25, ${place}`, cost: median(rounds.map((round) => round.cost)), bare, goals };
}
