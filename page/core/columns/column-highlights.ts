import { signal } from '@angular/core';

const DELAY_MS = 300;
const DURATION_MS = 2000;

/** Which columns have their border lit just now, by column id. */
export class ColumnHighlights {
  private readonly lit = signal<readonly string[]>([]);
  private readonly timers = new Map<string, ReturnType<typeof setTimeout>>();

  has(columnId: string): boolean {
    return this.lit().includes(columnId);
  }

  /** Lights a border after a short pause, which also makes a repeated call visible. */
  flash(columnId: string): void {
    this.end(columnId);
    const light = () => {
      this.lit.update((ids) => [...ids, columnId]);
      this.timers.set(
        columnId,
        setTimeout(() => this.end(columnId), DURATION_MS),
      );
    };
    this.timers.set(columnId, setTimeout(light, DELAY_MS));
  }

  private end(columnId: string): void {
    clearTimeout(this.timers.get(columnId));
    this.timers.delete(columnId);
    this.lit.update((ids) => ids.filter((id) => id !== columnId));
  }
}
