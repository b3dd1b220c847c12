import { TitleCasePipe } from '@angular/common';
import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { closeOutline, colorPaletteOutline, refreshOutline } from 'ionicons/icons';
import { ThemeService } from '@core/theme/theme.service';
import { Icon } from '@ui/icon';
import { IconButton } from '@ui/icon-button';
import { OverlayHandle } from '@ui/overlays';

/** Picks the theme, and the two background colours of the one that is shown. Every change shows and is stored at once. */
@Component({
  selector: 'app-theme-settings-modal',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon, TitleCasePipe, IconButton],
  host: { class: 'vm-dialog vm-dialog--ask' },
  styles: `
    .vm-dialog__body {
      display: grid;
      gap: var(--vm-4);
    }
    .stop {
      position: relative;
    }
    .stop button {
      display: flex;
      align-items: center;
      gap: var(--vm-5);
      width: 100%;
      padding: var(--vm-5);
      border-radius: var(--vm-r-md);
      background: var(--vm-surface-2);
      text-align: start;
    }
    .stop strong {
      display: block;
      font: var(--vm-type-strong);
      color: var(--vm-text);
    }
    .stop input {
      position: absolute;
      inset: auto auto 0 0;
      width: 0;
      height: 0;
      padding: 0;
      border: 0;
      opacity: 0;
    }
    .swatch {
      width: 36px;
      height: 36px;
      border-radius: var(--vm-r-md);
      box-shadow: inset 0 0 0 1px var(--vm-line-strong);
      forced-color-adjust: none;
    }
    small {
      font: var(--vm-type-small);
    }
  `,
  template: `
    <header class="vm-dialog__head">
      <h2 class="vm-dialog__title">Theme appearance</h2>
      <button appIconButton="Close" [icon]="icons.closeOutline" (click)="handle.dismiss()"></button>
    </header>
    <div class="vm-dialog__body">
      <div class="vm-tabs" role="group" aria-label="Theme">
        @for (selection of selections; track selection) {
          @let isChosen = selection === theme.getThemeSelection();
          <button
            class="vm-tab vm-spacer"
            [class.is-selected]="isChosen"
            [attr.aria-pressed]="isChosen"
            (click)="theme.setThemeSelection(selection)"
          >
            {{ selection | titlecase }}
          </button>
        }
      </div>
      <p>Currently showing {{ theme.getCurrentTheme() | titlecase }} colors.</p>
      @for (stop of stops; track stop.key) {
        @let colour = theme.getPaneBackgroundStops()[stop.key];
        <div class="stop">
          <button (click)="picker.showPicker()">
            <span class="swatch" [style.background]="colour"></span>
            <span class="vm-spacer"
              ><strong>{{ stop.label }}</strong
              >{{ colour }}</span
            >
            <app-icon [icon]="icons.colorPaletteOutline" />
          </button>
          <input
            #picker
            type="color"
            tabindex="-1"
            [attr.aria-label]="stop.label + ' picker'"
            [value]="colour"
            (input)="onColorInput(stop.key, picker.value)"
          />
        </div>
      }
      @if (theme.isReadabilityLockEnabled()) {
        <small>Brightness adjusts automatically to keep text readable.</small>
      }
    </div>
    <footer class="vm-dialog__foot">
      <button class="vm-button vm-button--text" (click)="theme.resetThemePreferences()">
        <app-icon class="vm-icon--sm" [icon]="icons.refreshOutline" />
        Reset to defaults
      </button>
    </footer>
  `,
})
export class ThemeSettingsModalComponent {
  protected readonly theme = inject(ThemeService);
  protected readonly handle = inject(OverlayHandle);
  protected readonly icons = { closeOutline, colorPaletteOutline, refreshOutline };
  protected readonly selections = ['auto', 'light', 'dark'] as const;
  protected readonly stops = [
    { key: 'a', label: 'Top color' },
    { key: 'b', label: 'Bottom color' },
  ] as const;

  protected onColorInput(stop: 'a' | 'b', colour: string): void {
    if (colour) this.theme.setPaneBackgroundStops({ ...this.theme.getPaneBackgroundStops(), [stop]: colour });
  }
}
