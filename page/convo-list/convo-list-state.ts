import { computed, inject, Injectable, signal } from '@angular/core';
import { ScreenPreferences } from '@core/preferences';
import { RECENTS_STEP } from './rows/sections';

/** What the person does with the sidebar, as far as its rows depend on it. */
@Injectable()
export class ConvoListState {
  private readonly preferences = inject(ScreenPreferences);

  readonly numberOfRecents = signal(RECENTS_STEP);
  readonly showThreadsInSections = computed(() => !!(this.preferences.getPreferences().convoListShowThreadsInSections ?? true));

  /** Written by `PointerAim`. */
  readonly isAimedAt = signal(false);

  onShowThreadsInSectionsToggle(): void {
    this.preferences.updatePreferences('convoListShowThreadsInSections', !this.showThreadsInSections());
  }
}
