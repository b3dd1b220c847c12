import { TestBed } from '@angular/core/testing';
import { MessageContentType as Type, type RelayJson } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { provideTestDatabase } from '@db/testing/test-database';
import { fileMessage, type StorageAnswer, TestStorage } from '../testing/test-storage';
import { MediaLoader } from './media-loader';

afterEach(() => vi.unstubAllGlobals());

async function setUp(given: RelayJson, answers: StorageAnswer[] = []) {
  const storage = new TestStorage(answers);
  TestBed.configureTestingModule({ providers: [provideTestDatabase(), storage.provider] });
  const db = TestBed.inject(DbOperationService);
  const message = await db.messageTable.save(given);
  const stored = async () => (await db.messageTable.getById(message.messageId))!;
  return { storage, db, message, stored, loader: TestBed.inject(MediaLoader) };
}

test.each<[string, Type, StorageAnswer[], asked: string, outcome: 'stored' | 'marked' | 'unmarked']>([
  ['arrives', Type.image, [], 'thumb', 'stored'],
  ['has expired', Type.image, [403], 'thumb new-thumb', 'stored'],
  ['gets no answer at first', Type.video, ['no-answer'], 'thumb new-thumb', 'stored'],
  ['is refused again after its renewal', Type.image, [403, 403], 'thumb new-thumb', 'marked'],
  ['meets a server error', Type.image, [500], 'thumb', 'marked'],
  ['was tampered with', Type.image, ['changed-byte'], 'thumb', 'marked'],
  ['fails for a link, which does without', Type.webLink, [500], 'thumb', 'unmarked'],
])('a thumbnail that two views want and that %s', async (_name, type, answers, asked, outcome) => {
  const { storage, db, message, stored, loader } = await setUp(fileMessage(type), answers);

  const pictures = await Promise.all([loader.thumbnail(message), loader.thumbnail(message)]);

  const { isThumbExists, errorOccured } = await stored();
  const row = await db.mediaTable.getMediaByID(`T_${message.messageId}`);
  expect(storage.asked.join(' ')).toBe(asked);
  expect([...pictures, row, isThumbExists].map(Boolean)).toEqual(Array(4).fill(outcome === 'stored'));
  expect(!!errorOccured).toBe(outcome === 'marked');

  expect(await loader.thumbnail(await stored())).not.toBeNull();
  expect(await stored()).toMatchObject({ isThumbExists: true });
  expect((await stored()).errorOccured).toBeFalsy();
});

test('files that arrive after their message was deleted leave nothing behind', async () => {
  let arrive!: (answer: 'file') => void;
  const late = new Promise<'file'>((resolve) => (arrive = resolve));
  const { storage, db, message, stored, loader } = await setUp(fileMessage(Type.giphy), [late, late]);
  const loading = Promise.all([loader.thumbnail(message), loader.content(message)]);
  await vi.waitUntil(() => storage.asked.length === 2);

  await db.deleteSingleMessage(message.messageId);
  arrive('file');
  await loading;

  expect(await stored()).toBeNull();
  for (const prefix of ['T_', 'C_']) expect(await db.mediaTable.getMediaByID(prefix + message.messageId)).toBeUndefined();
});

test('a content that has left the store is fetched again, once', async () => {
  const { storage, message, stored, loader } = await setUp(fileMessage(Type.voice, { isContentExists: true }), [500, 403]);

  expect(await loader.content(message)).toBeNull();
  expect(await stored()).toMatchObject({ isContentExists: false, errorOccured: true });

  const failed = await stored();
  expect(await Promise.all([loader.content(failed), loader.content(failed)])).not.toContain(null);
  expect(await loader.content(failed)).not.toBeNull();
  expect(await stored()).toMatchObject({ isContentExists: true, errorOccured: false });
  expect(storage.asked).toEqual(['content', 'content', 'new-content']);
});
