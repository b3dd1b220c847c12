/** The small views of a drag. None takes the pointer, so that it finds what lies beneath them. */
import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { returnUpBackOutline } from 'ionicons/icons';
import { Icon } from '@ui/icon';
import { ACTIONS, labelOfTarget } from './drag-captions';
import { DragForwardService } from './drag-forward.service';
import type { Caption, DropPoint } from './drag-records';

export type DragForwardTone = 'info' | 'danger';

const MARGIN_PX = 16;
/** From the pill's corner to the pointer. It floats above it, so that it doesn't hide what the target says. */
const GRIP = { x: 32, y: 64 };
const ABOVE_POINT_PX = 24;

/** Names what is dragged, or over a target what letting go would do. */
@Component({
  selector: 'app-drag-preview',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon],
  host: { class: 'drag-forward-floating-preview', 'aria-hidden': 'true', '[style.translate]': 'translation()' },
  template: `
    <div
      class="drag-forward-preview"
      [class.drag-forward-preview--conversation]="mode() === 'forward'"
      [class.drag-forward-preview--attach]="mode() === 'attach'"
      [class.drag-forward-preview--delete]="mode() === 'delete'"
    >
      <app-icon [icon]="shown().icon" />
      <span class="vm-cut" dir="auto">{{ shown().text }}</span>
    </div>
  `,
})
export class DragPreview {
  readonly caption = input.required<Caption>();
  readonly bounds = input<DOMRect | null>(null);
  readonly point = input<MouseEvent>();

  private readonly target = inject(DragForwardService).hoverTarget;

  protected readonly mode = computed(() => this.target()?.mode);
  protected readonly shown = computed(() => {
    const target = this.target();
    return target && target.mode !== 'cancel' ? { text: labelOfTarget(target), icon: ACTIONS[target.mode].icon } : this.caption();
  });
  protected readonly translation = computed(() => {
    const point = this.point();
    return point && heldWithin(this.bounds(), `${point.x - GRIP.x}px`, `${point.y - GRIP.y}px`);
  });
}

/** Says at the place of a drop why nothing happens. */
@Component({
  selector: 'app-drag-confirmation',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon],
  host: {
    class: 'drag-forward-floating-confirmation',
    role: 'status',
    '[class]': '"drag-forward-floating-confirmation--" + tone()',
    '[style.translate]': 'translation()',
  },
  template: '<app-icon class="vm-icon--sm" [icon]="caption().icon" />{{ caption().text }}',
})
export class DragConfirmation {
  readonly caption = input.required<Caption>();
  readonly tone = input.required<DragForwardTone>();
  readonly place = input.required<DropPoint>();

  protected readonly translation = computed(() => {
    const { x, y, bounds } = this.place();
    return heldWithin(bounds, `${x}px - 50%`, `${y - ABOVE_POINT_PX}px - 100%`);
  });
}

/** Lies on the message that is being dragged. */
@Component({
  selector: 'app-drag-cancel-mark',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon],
  host: { class: 'drag-forward-cancel-overlay', '[class.drag-forward-cancel-overlay--active]': 'target()?.mode === "cancel"' },
  template: '<app-icon class="vm-icon--sm" [icon]="icon" />Drop to cancel',
})
export class DragCancelMark {
  protected readonly target = inject(DragForwardService).hoverTarget;
  protected readonly icon = returnUpBackOutline;
}

/** A translation from the window's corner. Its percentages mean the element's own size, so nothing has to be measured. */
export function heldWithin(bounds: DropPoint['bounds'], x: string, y: string): string {
  const { left, top, right, bottom } = roomIn(bounds);
  const held = (start: number, wanted: string, end: number) =>
    `clamp(${start + MARGIN_PX}px, ${wanted}, ${end - MARGIN_PX}px - 100%)`;
  return `${held(left, x, right)} ${held(top, y, bottom)}`;
}

export function roomIn(bounds: DropPoint['bounds']): DOMRect {
  return bounds ?? new DOMRect(0, 0, innerWidth, innerHeight);
}
