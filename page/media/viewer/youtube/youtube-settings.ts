/*
 * Opens and draws a popover with one checkbox, which sets whether YouTube links go straight to the
 * browser. The checkbox and alwaysOpensInBrowser read the same stored preference, so the tick and
 * the answer given to other code agree. A press stores the opposite of what is shown; the
 * component keeps no state of its own, and the tick follows the preference.
 */
import { ChangeDetectionStrategy, Component, computed, inject } from '@angular/core';
import { ScreenPreferences } from '@core/preferences';
import { Icon } from '@ui/icon';
import type { Overlays } from '@ui/overlays';
import { checkmarkOutline } from 'ionicons/icons';

/** The popover of the settings button, in the viewer and on a link's card. */
export function openYoutubeSettings(overlays: Overlays, at: Element): void {
  overlays.open(YoutubeSettings, { at, ariaLabel: 'YouTube preview settings' });
}

/** Whether a YouTube link's card passes the viewer by. Tracked. */
export function alwaysOpensInBrowser(preferences: ScreenPreferences): boolean {
  // The comparison with true makes a preference that was never set count as off.
  return preferences.getPreferences().weblinkPreviewAlwaysOpenInBrowser === true;
}

@Component({
  selector: 'app-youtube-settings',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon],
  host: { class: 'vm-menu' },
  styles: `
    .vm-check .vm-icon {
      width: 14px;
      height: 14px;
      color: inherit;
    }
  `,
  template: `
    <button type="button" class="vm-menu__item" role="checkbox" [attr.aria-checked]="alwaysOpenInBrowser()" (click)="toggle()">
      Always open in browser
      <span class="vm-check" [class.is-on]="alwaysOpenInBrowser()"><app-icon [icon]="checkmark" /></span>
    </button>
  `,
})
class YoutubeSettings {
  private readonly preferences = inject(ScreenPreferences);

  protected readonly checkmark = checkmarkOutline;
  protected readonly alwaysOpenInBrowser = computed(() => alwaysOpensInBrowser(this.preferences));

  protected toggle(): void {
    this.preferences.updatePreferences('weblinkPreviewAlwaysOpenInBrowser', !this.alwaysOpenInBrowser());
  }
}
