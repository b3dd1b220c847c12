import { ChangeDetectionStrategy, Component, computed, effect, inject, input, signal } from '@angular/core';
import { chevronDownOutline } from 'ionicons/icons';
import { Icon } from '@ui/icon';
import { Menus, OverlayHandle, Overlays } from '@ui/overlays';
import { ACTIONS } from './drag-captions';
import { heldWithin, roomIn } from './drag-marks';
import type { DropPoint } from './drag-records';

const AUTO_HIDE_MS = 6000;
const DISTANCE_PX = 16;

export interface PromptQuestion {
  readonly mode: keyof typeof ACTIONS;
  readonly text: string;
  /** The words of a box that is ticked at first; without them there is none. */
  readonly includeAttachmentsLabel?: string;
}

export interface PromptAnswer {
  /** The question's own, or "reply" in place of "attach". */
  readonly mode: keyof typeof ACTIONS;
  readonly includeAttachments: boolean;
}

/**
 * The small question before a drop acts. It goes by itself when it is left alone, or when the person leaves the window.
 * After a drop it holds the focus itself: whoever writes on must not press a button with the next blank.
 */
@Component({
  selector: 'app-drag-prompt',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon],
  host: {
    class: 'vm-popover drag-forward-action-prompt',
    role: 'alertdialog',
    tabindex: '-1',
    '[attr.cdkFocusInitial]': 'question().mode === "download" ? null : ""',
    'aria-labelledby': 'dragForwardPromptLabel',
    '[style.translate]': 'translation()',
    '[class.drag-forward-action-prompt--danger]': 'question().mode === "delete"',
    '(pointerenter)': 'hasPointer.set(true)',
    '(pointerleave)': 'hasPointer.set(false)',
    '(focusin)': 'hasKeyboard.set($event.target !== $event.currentTarget)',
    '(window:blur)': 'cancel()',
    '(document:visibilitychange)': 'cancel()',
  },
  template: `
    @let mode = question().mode;
    <div class="question">
      <app-icon [icon]="action().icon" />
      <span id="dragForwardPromptLabel" dir="auto">{{ question().text }}</span>
    </div>
    @if (question().includeAttachmentsLabel; as label) {
      <label class="vm-option">
        <input type="checkbox" [checked]="includeAttachments()" (change)="includeAttachments.set(!includeAttachments())" />
        {{ label }}
      </label>
    }
    <div class="buttons">
      <div class="split">
        <button
          type="button"
          class="vm-button"
          [class]="mode === 'delete' ? 'vm-button--danger' : 'vm-button--primary'"
          (click)="confirm(mode)"
        >
          {{ action().text }}
        </button>
        @if (mode === 'attach') {
          <button
            #toggle
            type="button"
            class="vm-button vm-button--primary vm-button--icon"
            aria-label="Choose a different quick action"
            aria-haspopup="menu"
            [attr.aria-expanded]="isMenuOpen()"
            (click)="offerOtherAction(toggle)"
          >
            <app-icon class="vm-icon--sm" [icon]="menuIcon" />
          </button>
        }
      </div>
      <button type="button" class="vm-button vm-button--outlined" (click)="cancel()">Cancel</button>
    </div>
  `,
  styleUrl: './drag-prompt.css',
})
export class DragPrompt {
  readonly question = input.required<PromptQuestion>();
  readonly place = input.required<DropPoint>();

  private readonly handle = inject<OverlayHandle<PromptAnswer>>(OverlayHandle);
  private readonly overlays = inject(Overlays);
  private readonly menus = inject(Menus);

  protected readonly menuIcon = chevronDownOutline;
  protected readonly action = computed(() => ACTIONS[this.question().mode]);
  /** Never under the pointer, which would be on one of its buttons. */
  protected readonly translation = computed(() => {
    const { x, y, bounds } = this.place();
    const { top, bottom } = roomIn(bounds);
    const isLow = y > (top + bottom) / 2;
    return heldWithin(bounds, `${x}px - 50%`, isLow ? `${y - DISTANCE_PX}px - 100%` : `${y + DISTANCE_PX}px`);
  });
  protected readonly includeAttachments = signal(true);
  protected readonly isMenuOpen = signal(false);
  protected readonly hasPointer = signal(false);
  /** On one of its controls. */
  protected readonly hasKeyboard = signal(false);

  constructor() {
    effect((onCleanup) => {
      if (this.hasPointer() || this.hasKeyboard() || this.isMenuOpen()) return;
      const timer = setTimeout(() => this.cancel(), AUTO_HIDE_MS);
      onCleanup(() => clearTimeout(timer));
    });
  }

  protected confirm(mode: PromptAnswer['mode']): void {
    void this.handle.dismiss({ mode, includeAttachments: this.includeAttachments() });
  }

  protected cancel(): void {
    if (this.isMenuOpen()) this.overlays.closePopovers();
    void this.handle.dismiss();
  }

  protected async offerOtherAction(at: Element): Promise<void> {
    this.isMenuOpen.set(true);
    const mode = await this.menus.choose(at, [{ label: 'Reply instead', icon: ACTIONS.reply.icon, value: 'reply' as const }]);
    this.isMenuOpen.set(false);
    if (mode) this.confirm(mode);
  }
}
