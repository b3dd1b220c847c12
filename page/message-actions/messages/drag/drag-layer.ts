import { ChangeDetectionStrategy, Component, computed, inject } from '@angular/core';
import { arrowForwardOutline, trashOutline } from 'ionicons/icons';
import { ChatThreadState } from '@chat-thread/core';
import { Icon } from '@ui/icon';
import { DragForwardService } from '@message-actions/drag-forward';
import { DragSelection } from './drag-selection';
import { DropTargets } from './drop-targets';

/** What lies over the foot of a column for dragging: a zone to drop on, or the count of the ticked messages. */
@Component({
  selector: 'app-drag-layer',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon],
  template: `
    @if (targets.zone() === 'delete') {
      <div
        class="drag-forward-delete-zone"
        role="button"
        aria-label="Drop to delete"
        [class.drag-forward-delete-zone--active]="isActive()"
      >
        <app-icon [icon]="icons.delete" />
        {{ isActive() ? 'Release to delete' : 'Drop to delete' }}
      </div>
    } @else if (targets.zone() === 'forward') {
      <div
        class="drag-forward-footer-zone"
        role="button"
        aria-label="Drop to forward in this chat"
        [class.drag-forward-footer-zone--active]="isActive()"
      >
        <app-icon [icon]="icons.forward" />
        {{ isActive() ? 'Release to forward here' : 'Drop to forward here' }}
      </div>
    } @else if (count() && !service.session()) {
      <div class="drag-forward-selection-banner">
        <div class="words">
          <span role="status">Selected {{ count() }} {{ count() === 1 ? 'message' : 'messages' }}</span>
          <span class="hint">{{ use() }}. Press Esc or tap Clear to deselect</span>
        </div>
        <button type="button" class="vm-button" (click)="selection.clearDragForwardMultiSelect()">Clear</button>
      </div>
    }
  `,
  styleUrl: './drag-layer.css',
})
export class DragLayer {
  protected readonly targets = inject(DropTargets);
  protected readonly selection = inject(DragSelection);
  protected readonly service = inject(DragForwardService);
  private readonly state = inject(ChatThreadState);

  protected readonly icons = { forward: arrowForwardOutline, delete: trashOutline };
  protected readonly count = computed(() => this.state.dragForwardMultiSelect().size);
  protected readonly use = computed(() =>
    this.count() === 1 ? 'Drag it to forward or delete it' : 'Drag one to forward or delete all',
  );
  protected readonly isActive = computed(() => {
    const target = this.service.hoverTarget();
    return target?.mode === this.targets.zone();
  });
}
