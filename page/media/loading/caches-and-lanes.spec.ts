import { TestBed } from '@angular/core/testing';
import { MediaFetchQueueService } from './media-fetch-queue.service';
import { MediaThumbCacheService } from './media-thumb-cache.service';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  localStorage.clear();
});

describe('the cache', () => {
  it('shares a load, forgets one that failed, and cleans up after one that was evicted under way', async () => {
    const cache = TestBed.inject(MediaThumbCacheService);
    const cleanup = vi.fn();
    await expect(cache.getOrSet('a', () => Promise.reject(new Error('lost')))).rejects.toThrow('lost');

    const first = cache.getOrSet('a', () => Promise.resolve('first'), cleanup);
    expect(cache.getOrSet('a', () => Promise.resolve('unused'))).toBe(first);
    cache.evict('a');
    const failing = cache.getOrSet('a', () => Promise.reject(new Error('late')));
    cache.evict('a');
    const newest = cache.getOrSet('a', () => Promise.resolve('newest'));

    await expect(failing).rejects.toThrow('late');
    expect(await first).toBe('first');
    expect(cleanup).toHaveBeenCalledExactlyOnceWith('first');
    expect(cache.getOrSet('a', () => Promise.resolve('unused'))).toBe(newest);
  });

  it('keeps the 200 keys used last, and none that lies idle', () => {
    const cache = TestBed.inject(MediaThumbCacheService);
    const wasKept = (key: number) => {
      const load = vi.fn(() => Promise.resolve(key));
      void cache.getOrSet(`key ${key}`, load);
      return load.mock.calls.length === 0;
    };
    for (let key = 0; key < 200; key++) wasKept(key);
    expect([0, 200, 0, 1].map(wasKept)).toEqual([true, false, true, false]);

    vi.advanceTimersByTime(30_000);
    wasKept(0);
    cache.trim();
    expect(cache.getStats().size).toBe(1);
    vi.advanceTimersByTime(900_000);
    expect(cache.getStats().size).toBe(0);
  });
});

describe('the lanes', () => {
  it('run three downloads at a time in order, go on after a failure, and drop only what waits', async () => {
    const lanes = TestBed.inject(MediaFetchQueueService);
    const started: { job: number; end(failure?: Error): void }[] = [];
    const work = (job: number) =>
      new Promise((resolve, reject) => started.push({ job, end: (failure) => (failure ? reject(failure) : resolve(job)) }));
    const results = Promise.all([0, 1, 2, 3, 4].map((job) => lanes.run(() => work(job)).catch(({ message }: Error) => message)));

    expect(await lanes.run(() => Promise.resolve('read'), { lane: 'db' })).toBe('read');
    expect(started.map(({ job }) => job)).toEqual([0, 1, 2]);
    started[1].end(new Error('lost'));
    await vi.advanceTimersByTimeAsync(0);
    lanes.clear();
    for (const job of started) job.end();

    expect(await results).toEqual([0, 'lost', 2, 3, 'MediaFetchQueueService: remote queue cleared']);
  });

  it.each([
    [900, '', 9],
    [3000, 'abc', 16],
    [900, '2', 4],
    [900, '6.5', 6],
  ])('in a window %i high with the override "%s" read %i rows at a time', async (height, override, width) => {
    vi.stubGlobal('innerHeight', height);
    localStorage.setItem('mediaDbConcurrencyOverride', override);
    const read = vi.fn(() => new Promise(() => undefined));
    for (let job = 0; job < 20; job++) void TestBed.inject(MediaFetchQueueService).run(read, { lane: 'db' });
    await vi.advanceTimersByTimeAsync(0);
    expect(read).toHaveBeenCalledTimes(width);
  });
});
