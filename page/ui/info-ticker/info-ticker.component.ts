import {
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  input,
  linkedSignal,
  viewChild,
} from '@angular/core';
import { elementWidth } from '../element-width';
import { prefersReducedMotion } from '../reduced-motion';

export interface InfoTickerItem {
  value: string;
  tooltip?: string | null;
}

const FIRST_SLIDE_DELAY_MS = 300;

/** One line for more than fits into it: several items take turns, a single long one slides back and forth. */
@Component({
  selector: 'velm-info-ticker',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: {
    class: 'info-ticker',
    '[class.info-ticker--rotating]': 'normalizedItems().length > 1',
    '[class.info-ticker--scrolling]': 'slideDistance() > 0',
  },
  templateUrl: './info-ticker.component.html',
  styleUrl: './info-ticker.component.css',
})
export class InfoTickerComponent {
  readonly items = input<readonly (InfoTickerItem | string)[]>([]);
  /** Nothing moves while this is false. */
  readonly active = input(true);
  readonly rotationInterval = input(5500);
  readonly scrollDuration = input(1200);
  readonly scrollPause = input(1800);
  readonly enableScrollForSingle = input(true);

  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef);
  private readonly single = viewChild<ElementRef<HTMLElement>>('single');
  private readonly measurement = viewChild<ElementRef<HTMLElement>>('measurement');
  private readonly stripWidth = elementWidth(() => this.host);
  private readonly textWidth = elementWidth(this.measurement);

  /** Compared by content, so that a host which builds the same list anew doesn't restart the turns. */
  protected readonly normalizedItems = computed(
    () =>
      this.items()
        .map(normalize)
        .filter(({ value }) => value),
    {
      equal: (a, b) => JSON.stringify(a) === JSON.stringify(b),
    },
  );
  protected readonly currentIndex = linkedSignal({ source: this.normalizedItems, computation: () => 0 });
  protected readonly slideDistance = computed(() => {
    const maySlide = this.normalizedItems().length === 1 && this.enableScrollForSingle() && this.active();
    const overflow = this.textWidth() - this.stripWidth();
    return maySlide && overflow > 0.5 ? Math.ceil(overflow) : 0;
  });

  constructor() {
    effect((onCleanup) => {
      const count = this.normalizedItems().length;
      if (count < 2 || !this.active()) return;
      const timer = setInterval(() => this.currentIndex.update((index) => (index + 1) % count), this.rotationInterval());
      onCleanup(() => clearInterval(timer));
    });
    effect((onCleanup) => {
      const text = this.single()?.nativeElement;
      if (!text || !this.slideDistance() || prefersReducedMotion()) return;
      const animation = this.slide(text);
      onCleanup(() => animation.cancel());
    });
  }

  /** Out, a rest at the end, back; the rest at the start is what the way back leaves of the pause. */
  private slide(text: HTMLElement): Animation {
    const [move, pause] = [this.scrollDuration(), this.scrollPause()];
    const duration = move + pause + Math.max(move, pause);
    const at = (time: number, shift: number) => ({ offset: time / duration, transform: `translateX(${-shift}px)` });
    const end = this.slideDistance();
    return text.animate([at(0, 0), at(move, end), at(move + pause, end), at(2 * move + pause, 0), at(duration, 0)], {
      duration,
      delay: Math.min(FIRST_SLIDE_DELAY_MS, pause),
      iterations: Infinity,
    });
  }
}

function normalize(item: InfoTickerItem | string): InfoTickerItem {
  const { value, tooltip } = typeof item === 'string' ? { value: item, tooltip: null } : item;
  return { value: value.trim(), tooltip: tooltip || value };
}
