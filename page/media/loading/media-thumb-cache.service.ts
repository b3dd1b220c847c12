import { DestroyRef, inject, Injectable } from '@angular/core';
import { MediaCacheInstrumentation, messageOf } from './media-cache-instrumentation';

const MAX_ENTRIES = 200;
const TRIM_INTERVAL_MS = 300_000;
const MAX_IDLE_MS = 600_000;
/** For the trim that a closing view asks for. */
const MANUAL_IDLE_MS = 30_000;

interface CacheEntry {
  promise: Promise<unknown>;
  cleanup?: () => Promise<void>;
  lastAccessed: number;
}

export interface TrimOptions {
  reason?: string;
  idleThresholdMs?: number;
  filter?: (key: string) => boolean;
}

/** One shared load for each key, for the 200 keys that were asked for last. A load that fails is forgotten. */
@Injectable({ providedIn: 'root' })
export class MediaThumbCacheService {
  private readonly instrumentation = inject(MediaCacheInstrumentation);

  /** In the order of their last use. */
  private readonly cache = new Map<string, CacheEntry>();
  private counts = { hits: 0, misses: 0, evictions: 0, errors: 0 };

  constructor() {
    const timer = setInterval(() => this.trim({ reason: 'idle' }), TRIM_INTERVAL_MS);
    inject(DestroyRef).onDestroy(() => clearInterval(timer));
  }

  buildKey(...parts: (string | number | null | undefined)[]): string {
    return parts.join('|');
  }

  /** `cleanup` gets the value once its entry has left. Under the empty key nothing is kept. */
  getOrSet<Value>(key: string, factory: () => Promise<Value>, cleanup?: (value: Value) => void): Promise<Value> {
    if (!key) return factory();
    const known = this.cache.get(key);
    if (known) {
      this.counts.hits++;
      this.cache.delete(key);
      this.cache.set(key, { ...known, lastAccessed: Date.now() });
      this.log('cacheHit', key);
      return known.promise as Promise<Value>;
    }

    this.counts.misses++;
    this.log('cacheMiss', key);
    const promise: Promise<Value> = factory().then(
      (value) => {
        this.log('cacheResolved', key);
        return value;
      },
      (error: unknown) => {
        // After an eviction the key may belong to a newer load.
        if (this.cache.get(key)?.promise === promise) this.cache.delete(key);
        this.counts.errors++;
        this.instrumentation.log('cacheError', { key, message: messageOf(error) });
        throw error;
      },
    );
    this.cache.set(key, { promise, cleanup: cleanup && (() => promise.then(cleanup)), lastAccessed: Date.now() });
    if (this.cache.size > MAX_ENTRIES) this.evict(this.cache.keys().next().value!);
    return promise;
  }

  /** Whoever holds the entry's promise still gets its value. */
  evict(key: string): void {
    const entry = this.cache.get(key);
    if (!entry) return;
    this.cache.delete(key);
    entry.cleanup?.().catch(() => undefined);
    this.counts.evictions++;
    this.log('cacheEvicted', key);
  }

  /** Drops the entries that nobody has asked for in a while. */
  trim({ reason = 'manual', idleThresholdMs, filter = () => true }: TrimOptions = {}): void {
    idleThresholdMs ??= reason === 'manual' ? MANUAL_IDLE_MS : MAX_IDLE_MS;
    const latest = Date.now() - idleThresholdMs;
    const idle = [...this.cache].filter(([key, { lastAccessed }]) => lastAccessed <= latest && filter(key));
    for (const [key] of idle) this.evict(key);
    this.instrumentation.log('cacheTrim', { reason, trimmed: idle.length, remaining: this.cache.size, idleThresholdMs });
  }

  /** Answers how many entries went. */
  clear(): number {
    const keys = [...this.cache.keys()];
    for (const key of keys) this.evict(key);
    if (keys.length > 0) this.instrumentation.log('cacheCleared', { clearedKeys: keys.length });
    return keys.length;
  }

  getStats(): { hits: number; misses: number; evictions: number; errors: number; size: number } {
    const stats = { ...this.counts, size: this.cache.size };
    this.instrumentation.log('cacheStatsSnapshot', stats);
    return stats;
  }

  resetStats(): void {
    this.counts = { hits: 0, misses: 0, evictions: 0, errors: 0 };
    this.instrumentation.log('cacheReset');
  }

  private log(event: string, key: string): void {
    this.instrumentation.log(event, { key, size: this.cache.size });
  }
}
