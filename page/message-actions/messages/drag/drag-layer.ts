import { ChangeDetectionStrategy, Component, computed, inject } from '@angular/core';
import { arrowForwardOutline, trashOutline } from 'ionicons/icons';
import { ChatThreadState } from '@chat-thread/core';
import { Icon } from '@ui/icon';
import { DragForwardService } from '../../index';
import { DragSelection } from './drag-selection';
import { DropTargets } from './drop-targets';

/** What lies over the foot of a column for dragging: a zone to drop on, or the count of the ticked messages. */
@Component({
  selector: 'app-drag-layer',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon],
  templateUrl: './drag-layer.html',
  styleUrl: './drag-layer.css',
})
export class DragLayer {
  protected readonly targets = inject(DropTargets);
  protected readonly selection = inject(DragSelection);
  protected readonly service = inject(DragForwardService);
  private readonly state = inject(ChatThreadState);

  protected readonly icons = { forward: arrowForwardOutline, delete: trashOutline };
  protected readonly count = computed(() => this.state.dragForwardMultiSelect().size);
  protected readonly isActive = computed(() => {
    const target = this.service.hoverTarget();
    return target?.mode === this.targets.zone();
  });
}
