import { computed, inject, Injectable, signal } from '@angular/core';
import { ScreenPreferences } from '@core/preferences';
import { RECENTS_STEP } from './rows/sections';

/** The person's choices that decide which threads the sidebar holds. */
@Injectable()
export class ConvoListState {
  private readonly preferences = inject(ScreenPreferences);

  readonly numberOfRecents = signal(RECENTS_STEP);
  readonly showThreadsInSections = computed(() => !!(this.preferences.getPreferences().convoListShowThreadsInSections ?? true));

  onShowThreadsInSectionsToggle(): void {
    this.preferences.updatePreferences('convoListShowThreadsInSections', !this.showThreadsInSections());
  }
}
