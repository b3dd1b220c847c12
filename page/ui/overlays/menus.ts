import { CdkMenu, CdkMenuItem } from '@angular/cdk/menu';
import {
  ChangeDetectionStrategy,
  Component,
  Injectable,
  afterNextRender,
  computed,
  inject,
  input,
  viewChild,
} from '@angular/core';
import type { Observable } from 'rxjs';
import { Icon } from '../icon';
import { OverlayHandle } from './overlay-handle';
import { type Anchor, Overlays } from './overlays';

export interface MenuItem<Value> {
  label: string;
  value: Value;
  /** Data of the icon package. */
  icon?: string;
  shortcut?: string;
  danger?: boolean;
  disabled?: boolean;
  /** Draws a line above the entry. */
  startsGroup?: boolean;
  /** The keyboard begins here, in place of the first entry. */
  isPreselected?: boolean;
}

export interface MenuOptions {
  menuClass?: string;
  /** Says that the entries no longer hold: the menu closes without a choice. */
  outdated$?: Observable<unknown>;
}

@Injectable({ providedIn: 'root' })
export class Menus {
  private readonly overlays = inject(Overlays);

  /** Opens a menu and answers the value of the chosen entry, or undefined when it was closed without a choice. */
  async choose<Value>(
    at: Anchor,
    items: readonly MenuItem<Value>[],
    { menuClass = '', outdated$ }: MenuOptions = {},
  ): Promise<Value | undefined> {
    const menu = this.overlays.open<Value>(Menu, { at, ariaLabel: 'Menu', inputs: { items, menuClass } });
    const watch = outdated$?.subscribe(() => void menu.dismiss());
    const { data } = await menu.didDismiss;
    watch?.unsubscribe();
    return data;
  }
}

@Component({
  selector: 'app-menu',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [CdkMenu, CdkMenuItem, Icon],
  // The CDK's menu keeps Escape from the overlay around it.
  host: { '(keydown.escape)': 'escape($event)', '(keydown.arrowleft)': 'escape($event)' },
  template: `
    <div cdkMenu class="vm-menu" [class]="menuClass()">
      @for (item of items(); track $index) {
        @if (item.startsGroup && !$first) {
          <div class="vm-menu__line" role="separator"></div>
        }
        <button
          cdkMenuItem
          class="vm-menu__item"
          [class.vm-menu__item--danger]="item.danger"
          [attr.cdkFocusInitial]="$index === initialIndex() ? '' : null"
          [cdkMenuItemDisabled]="item.disabled"
          (cdkMenuItemTriggered)="handle.dismiss(item.value)"
        >
          @if (item.icon) {
            <app-icon [icon]="item.icon" />
          }
          {{ item.label }}
          @if (item.shortcut) {
            <kbd>{{ item.shortcut }}</kbd>
          }
        </button>
      }
    </div>
  `,
})
class Menu {
  readonly items = input.required<readonly MenuItem<unknown>[]>();
  readonly menuClass = input('');
  protected readonly handle = inject(OverlayHandle);
  /** The overlay gives the keyboard to this entry. Without one the frame of the menu would have it, where Enter does nothing. */
  protected readonly initialIndex = computed(() =>
    Math.max(
      0,
      this.items().findIndex(({ isPreselected }) => isPreselected),
    ),
  );
  private readonly menu = viewChild.required(CdkMenu);

  constructor() {
    afterNextRender(() => {
      this.menu().focusFirstItem('program');
      if (this.initialIndex() > 0) this.menu().setActiveMenuItem(this.initialIndex());
    });
  }

  protected escape(event: Event): void {
    event.preventDefault();
    event.stopPropagation();
    void this.handle.dismiss(undefined, 'escape');
  }
}
