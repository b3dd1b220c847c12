import { inject, Injectable, signal } from '@angular/core';
import { isJson, tryParse } from './records';
import { DataShareService } from './state/data-share.service';

/** How the person arranged the screens. */
export interface UiPreferences {
  convoSortingCriteria?: 'alphabetical' | 'default';
  /** The folded sections of the sidebar, by name. */
  collapseState?: Record<string, boolean>;
  convoListShowThreadsInSections?: boolean;
  isActivateMultipleThread?: boolean;
  multiThreadMaxColumns?: 'auto' | number;
  weblinkPreviewAlwaysOpenInBrowser?: boolean;
  alwaysShowThreadAttachmentsInReplies?: boolean;
}

const PREFERENCES_KEY = 'velmora:preferences';

/** Keeps the arrangement over restarts, until the person signs out. */
@Injectable({ providedIn: 'root' })
export class ScreenPreferences {
  private readonly preferences = signal(storedPreferences());

  constructor() {
    inject(DataShareService).signedOut$.subscribe(() => this.preferences.set({}));
  }

  /** Tracked as a signal. */
  getPreferences(): UiPreferences {
    return this.preferences();
  }

  updatePreferences<Key extends keyof UiPreferences>(key: Key, value: UiPreferences[Key]): void {
    this.preferences.update((preferences) => {
      const changed = { ...preferences, [key]: value };
      localStorage.setItem(PREFERENCES_KEY, JSON.stringify(changed));
      return changed;
    });
  }

  getMultiThreadMaxColumnPreference(): 'auto' | number {
    return this.preferences().multiThreadMaxColumns ?? 'auto';
  }
}

function storedPreferences(): UiPreferences {
  const { value } = tryParse(localStorage.getItem(PREFERENCES_KEY));
  return isJson(value) ? value : {};
}
