import { effect, type ElementRef, type Signal, signal } from '@angular/core';

/** The content width of an element in pixels, 0 until it is laid out. Call it in an injection context. */
export function elementWidth(target: () => ElementRef<Element> | undefined): Signal<number> {
  const width = signal(0);
  effect((onCleanup) => {
    const element = target()?.nativeElement;
    if (!element || typeof ResizeObserver === 'undefined') return;
    const observer = new ResizeObserver(([entry]) => width.set(entry.contentRect.width));
    observer.observe(element);
    onCleanup(() => observer.disconnect());
  });
  return width.asReadonly();
}
