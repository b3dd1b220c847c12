import { TestBed } from '@angular/core/testing';
import { MediaType, MessageContentType as Type, type RelayJson } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { provideTestDatabase } from '@db/testing/test-database';
import { ContentPrefetch } from '@relay/incoming/content-prefetch';
import { fileMessage, type StorageAnswer, TestStorage } from '../testing/test-storage';
import { MediaFetchQueueService } from './media-fetch-queue.service';
import { MediaLoader } from './media-loader';

afterEach(() => vi.unstubAllGlobals());

async function setUp(given: RelayJson, answers: StorageAnswer[] = [], file?: Uint8Array<ArrayBuffer>) {
  const storage = new TestStorage(answers, file);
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
  ['belongs to a link and fails', Type.webLink, [500], 'thumb', 'marked'],
  ['belongs to a GIF, which does without, and fails', Type.giphy, [500], 'thumb', 'unmarked'],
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

test('the picture of an own file shows while that is on its way up, however long others take to load', async () => {
  const { db, message, stored, loader } = await setUp(fileMessage(Type.image, { uploadStatus: 'pending', thumbUrls: [] }));
  const lanes = TestBed.inject(MediaFetchQueueService);
  for (let jobs = 0; jobs < 20; jobs++) void lanes.run(() => new Promise(() => undefined));

  expect(await loader.thumbnail(message)).toBeNull();
  await db.mediaTable.save(message, new Blob(['a small picture']), MediaType.thumb);
  expect(await loader.thumbnail(message)).not.toBeNull();
  expect((await stored()).errorOccured).toBeFalsy();
});

test('a film that came without a thumbnail has not failed', async () => {
  const { message, stored, loader } = await setUp(fileMessage(Type.video, { thumbUrls: [], thumbRemoteFileIds: [] }));
  expect(await loader.thumbnail(message)).toBeNull();
  expect((await stored()).errorOccured).toBeFalsy();
});

test('files that arrive after their message was deleted leave nothing behind', async () => {
  let arrive!: (answer: 'file') => void;
  const late = new Promise<'file'>((resolve) => (arrive = resolve));
  const { storage, db, message, stored, loader } = await setUp(fileMessage(Type.giphy), [late, late]);
  const loading = Promise.all([loader.thumbnail(message), loader.content(message)]);
  await expect.poll(() => storage.asked).toHaveLength(2);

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

test.each(['huge', 'endless', 500] as const)(
  'a file that cannot be fetched ahead (%s) marks only a bubble that is drawn from it, and comes when the user asks',
  async (size) => {
    const sound = await setUp(fileMessage(Type.voice), [size, 'huge']);
    expect(await sound.loader.content(sound.message)).toBeNull();
    expect(await sound.stored()).toMatchObject({ errorOccured: true });
    expect(await sound.loader.content(sound.message, true)).not.toBeNull();

    for (const type of [Type.image, Type.video]) {
      TestBed.resetTestingModule();
      const seen = await setUp(fileMessage(type), [size, 'huge']);
      expect(await TestBed.inject(ContentPrefetch).storeContentInMediaDb(seen.message)).toBe(false);
      expect((await seen.stored()).errorOccured).toBeFalsy();
      expect(await seen.loader.content(seen.message, true)).not.toBeNull();
    }
  },
);

test('a small file that would unfold into a huge picture is no thumbnail, but can be saved', async () => {
  const header = new Uint8Array(new Uint32Array([0x474e5089, 0x0a1a0a0d, 0x0d000000, 0x52444849, 0x204e0000, 0x204e0000]).buffer);
  const { message, stored, loader } = await setUp(fileMessage(Type.image), [], header);
  expect([await loader.thumbnail(message), !!(await loader.content(message))]).toEqual([null, true]);
  expect(await stored()).toMatchObject({ errorOccured: true });
});
