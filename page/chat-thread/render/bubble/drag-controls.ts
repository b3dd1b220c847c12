import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import type { RelayJson } from '@core/records';
import { Icon } from '@ui/icon';
import { IconButton } from '@ui/icon-button';
import { Tooltip } from '@ui/tooltip';
import { checkmarkOutline, moveOutline } from 'ionicons/icons';
import { ChatThreadState, ColumnActions } from '../../core';

/** The handle by which a message is dragged, and the box that ticks it. A thread's root can only go along with others. */
@Component({
  selector: 'app-drag-controls',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon, Tooltip, IconButton],
  styles: `
    :host {
      display: flex;
    }
    .drag-forward-handle {
      cursor: grab;
      touch-action: none;
    }
    .vm-check {
      width: 16px;
      height: 16px;
    }
    .vm-check .vm-icon {
      width: 12px;
      height: 12px;
    }
  `,
  template: `
    @if (!state.isCurrentThreadRootMessage(message().messageId)) {
      <button
        [appIconButton]="handleLabel()"
        [icon]="icons.handle"
        class="drag-forward-handle"
        tabindex="-1"
        (pointerdown)="$event.button === 0 ? actions.onDragHandlePress(message(), $event) : null"
      ></button>
    }
    <button
      type="button"
      role="checkbox"
      class="vm-icon-button drag-forward-checkbox"
      [class.drag-forward-checkbox--checked]="isSelected()"
      [attr.aria-checked]="isSelected()"
      [attr.aria-label]="boxLabel() + ' for quick actions'"
      [appTooltip]="boxLabel()"
      (click)="$event.stopPropagation(); actions.onDragForwardCheckboxClick(message(), $event.shiftKey)"
    >
      <span class="vm-check" [class.is-on]="isSelected()"><app-icon [icon]="icons.tick" /></span>
    </button>
  `,
})
export class DragControls {
  readonly message = input.required<RelayJson>();

  protected readonly state = inject(ChatThreadState);
  protected readonly actions = inject(ColumnActions);

  protected readonly icons = { handle: moveOutline, tick: checkmarkOutline };
  protected readonly isSelected = computed(() => this.state.dragForwardMultiSelect().has(this.message().messageId));
  protected readonly boxLabel = computed(() => (this.isSelected() ? 'Deselect message' : 'Select message'));
  protected readonly handleLabel = computed(() => {
    const count = this.isSelected() ? this.state.dragForwardMultiSelect().size : 0;
    if (count === 0) return 'Drag for quick actions';
    return count === 1 ? 'Drag selected message' : `Drag ${count} selected messages`;
  });
}
