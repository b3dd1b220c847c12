import { computed, inject, Injectable } from '@angular/core';
import { ChatThreadInfoList } from '@core/columns';
import { ChatThreadState } from '../core';

/** A column's standing among the others. */
@Injectable()
export class ColumnPreferences {
  private readonly state = inject(ChatThreadState);
  private readonly columns = inject(ChatThreadInfoList);

  readonly isSplitView = computed(() => this.columns.isActivateMultipleThread());
  /** Frozen: opening another conversation never takes this column's place. */
  readonly isPinned = computed(() => this.columns.isPinnedById(this.state.getColumnFocusId()));

  closeThread(): void {
    this.columns.remove(this.state.getColumnFocusId());
  }
}
