import { computed, inject, Injectable, signal } from '@angular/core';
import { UtilityService } from '@core/utility.service';
import { RECENTS_STEP } from './rows/sections';

/** The person's choices that decide which threads the sidebar holds. */
@Injectable()
export class ConvoListState {
  private readonly utilityService = inject(UtilityService);

  readonly numberOfRecents = signal(RECENTS_STEP);
  readonly showThreadsInSections = computed(
    () => !!(this.utilityService.getPreferences().convoListShowThreadsInSections ?? true),
  );

  onShowThreadsInSectionsToggle(): void {
    this.utilityService.updatePreferences('convoListShowThreadsInSections', !this.showThreadsInSections());
  }
}
