import { Observable, type MonoTypeOperatorFunction } from 'rxjs';

/**
 * Lets `most` values through in each period. Of the rest, only the newest of each key is kept, and let through when the
 * period ends.
 */
export function limitBursts<Value>(
  most: number,
  periodMs: number,
  keyOf: (value: Value) => string,
): MonoTypeOperatorFunction<Value> {
  return (source) =>
    new Observable((listener) => {
      const heldBack = new Map<string, Value>();
      let passed = 0;
      let period: ReturnType<typeof setTimeout> | undefined;

      function offer(value: Value): void {
        if (passed === 0) period = setTimeout(endPeriod, periodMs);
        if (passed++ < most) listener.next(value);
        else heldBack.set(keyOf(value), value);
      }

      function endPeriod(): void {
        const waiting = [...heldBack.values()];
        heldBack.clear();
        passed = 0;
        waiting.forEach(offer);
      }

      listener.add(() => clearTimeout(period));
      return source.subscribe(offer);
    });
}
