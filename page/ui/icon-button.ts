import { ChangeDetectionStrategy, Component, ElementRef, inject, input } from '@angular/core';
import { Icon } from './icon';
import { Tooltip } from './tooltip';

/** A button that is an icon alone. Its name is read out, and shown as its tip: `<button appIconButton="Menu" [icon]="icons.menu">`. */
@Component({
  selector: 'button[appIconButton]',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon],
  hostDirectives: [{ directive: Tooltip, inputs: ['appTooltip: appIconButton'] }],
  host: { type: 'button', class: 'vm-icon-button', '[attr.aria-label]': 'name()' },
  template: '<app-icon [icon]="icon()" />',
})
export class IconButton {
  readonly name = input.required<string>({ alias: 'appIconButton' });
  readonly icon = input.required<string>();
  /** What a menu opens at: `#menu … (click)="open(menu.element)"`. */
  readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
}
