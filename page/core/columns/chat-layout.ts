import { Injectable, inject } from '@angular/core';
import { ScreenPreferences } from '../preferences';
import { ChatThreadInfoList } from './chat-thread-info-list';

/** The person's choice of layout and column limit: applied to the columns and kept over restarts. */
@Injectable({ providedIn: 'root' })
export class ChatLayout {
  private readonly columns = inject(ChatThreadInfoList);
  private readonly preferences = inject(ScreenPreferences);

  /** Applies what was chosen last; the split view for someone who never chose. */
  restore(): void {
    this.columns.setSplitView(this.preferences.getPreferences().isActivateMultipleThread ?? true);
    this.applyColumnLimit();
  }

  /** A change of layout closes every column. */
  choose(isSplitView: boolean): void {
    if (isSplitView === this.columns.isActivateMultipleThread()) return;
    this.preferences.updatePreferences('isActivateMultipleThread', isSplitView);
    this.restore();
  }

  chooseColumnLimit(limit: 'auto' | number): void {
    this.preferences.updatePreferences('multiThreadMaxColumns', limit);
    this.applyColumnLimit();
  }

  private applyColumnLimit(): void {
    const limit = this.preferences.getMultiThreadMaxColumnPreference();
    this.columns.setMaxNumberOfColumn(limit === 'auto' ? null : limit);
  }
}
