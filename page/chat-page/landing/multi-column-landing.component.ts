/*
 * Shows the layout choice in the empty chat area and opens the menu of column limits. The state of
 * the controls is derived from the column model and the stored preferences. The handle of an open
 * menu is kept in a signal, so that an effect can close the menu when the choice becomes
 * unavailable or the view goes away. A new choice is passed on to ChatLayout.
 */
import { ChangeDetectionStrategy, Component, computed, effect, inject, signal } from '@angular/core';
import { ChatLayout, ChatThreadInfoList } from '@core/columns';
import { ScreenPreferences } from '@core/preferences';
import { Icon } from '@ui/icon';
import { type OverlayHandle, Overlays } from '@ui/overlays';
import { chevronDownOutline, lockClosedOutline } from 'ionicons/icons';
import { COLUMN_OPTIONS, type ColumnLimit, ColumnOptionsComponent } from './column-options.component';

/** Fills the chat area while no column is open, and is where the layout is chosen. */
@Component({
  selector: 'app-landing-multi-velm',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon],
  templateUrl: './multi-column-landing.component.html',
  styleUrl: './landing.css',
})
export class MultiColumnLandingComponent {
  private readonly columns = inject(ChatThreadInfoList);
  private readonly overlays = inject(Overlays);
  private readonly preferences = inject(ScreenPreferences);
  protected readonly layout = inject(ChatLayout);

  protected readonly icons = { lock: lockClosedOutline, caret: chevronDownOutline };
  protected readonly isSplitView = this.columns.isActivateMultipleThread;
  /**
   * With room for one column there is nothing to choose, even in split view.
   */
  protected readonly isColumnSelectionDisabled = computed(
    () => !this.isSplitView() || this.columns.currentConversationLimit() <= 1,
  );
  protected readonly columnMenu = signal<OverlayHandle<ColumnLimit> | undefined>(undefined);
  protected readonly selectedOption = computed(() =>
    COLUMN_OPTIONS.find(({ value }) => value === this.preferences.getMultiThreadMaxColumnPreference()),
  );
  /**
   * Split view is tested first, because the selection is disabled without it too, and the hint
   * would then blame the width of the window.
   */
  protected readonly columnHint = computed(() => {
    if (!this.isSplitView()) return 'Choose Split view to keep conversations side by side.';
    return this.isColumnSelectionDisabled() ? 'Window is too narrow. Enlarge to use split view fully.' : '';
  });

  constructor() {
    // The menu goes when its button is disabled, or is gone because a column opened.
    effect((onCleanup) => {
      const menu = this.columnMenu();
      if (this.isColumnSelectionDisabled()) void menu?.dismiss();
      // Runs before each rerun of the effect and when the component is destroyed. A menu that has
      // already closed is therefore dismissed once more, when openColumnMenu resets the signal.
      onCleanup(() => void menu?.dismiss());
    });
  }

  protected async openColumnMenu(button: HTMLElement): Promise<void> {
    // Kept across the wait below, so that the choice is compared with the limit that the menu
    // showed as selected.
    const selected = this.preferences.getMultiThreadMaxColumnPreference();
    const menu = this.overlays.open<ColumnLimit>(ColumnOptionsComponent, {
      at: button,
      ariaLabel: 'Columns',
      inputs: { selected },
    });
    // From here on the effect in the constructor can close the menu.
    this.columnMenu.set(menu);
    const { data: chosen } = await menu.didDismiss;
    this.columnMenu.set(undefined);
    // A menu closed without a choice carries no data. Going from 'auto' to 3 calls
    // chooseColumnLimit(3), while picking 3 again changes nothing.
    if (chosen && chosen !== selected) this.layout.chooseColumnLimit(chosen);
  }
}
