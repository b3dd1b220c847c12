import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import { ThreadDockOutletDirective } from '@chat-thread/hosts';
import { ChatThreadInfoList } from '@core/columns';
import type { RelayJson } from '@core/records';
import { ColumnCell } from '../columns/column-cell';
import { DockedThreadCardComponent } from './docked-thread-card.component';

/** A thread that was docked among the columns. While its column is disabled it lies under a veil with a card. */
@Component({
  selector: 'app-docked-thread-cell',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [DockedThreadCardComponent, ThreadDockOutletDirective],
  template: `
    <div [class.disabled-ct]="column().isDisabled">
      <ng-container threadDockOutlet [dockThreadId]="root().messageId" (dockFailed)="columns.remove(column().key)" />
    </div>
    @if (column().isDisabled) {
      <app-docked-thread-card [rootId]="root().messageId" [conversationId]="root().conversationRefId" />
    }
  `,
})
export class DockedThreadCellComponent {
  readonly root = input.required<RelayJson>();

  protected readonly column = inject(ColumnCell).column;
  protected readonly columns = inject(ChatThreadInfoList);
}
