import { ChangeDetectionStrategy, Component, inject, input, signal } from '@angular/core';
import { webAddressOf } from '../markdown/links';
import { OverlayHandle } from '../overlays';

/** Asks where a link leads. Enter or "Done" takes the address; an empty one takes the link away. */
@Component({
  selector: 'app-link-popover',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { class: 'vm-popover' },
  styles: `
    :host {
      display: grid;
      justify-items: end;
      gap: var(--vm-5);
      width: 300px;
    }
    label {
      width: 100%;
    }
  `,
  template: `
    <label class="vm-field" [class.is-invalid]="isInvalid()">
      <span class="vm-field__label">Address</span>
      <input
        #field
        type="text"
        inputmode="url"
        dir="ltr"
        autocomplete="off"
        spellcheck="false"
        placeholder="https://"
        [value]="address()"
        [attr.aria-invalid]="isInvalid()"
        (input)="isInvalid.set(false)"
        (keydown.enter)="take($event, field.value.trim())"
      />
      @if (isInvalid()) {
        <span class="vm-field__note" role="alert">This is not a web address</span>
      }
    </label>
    <button type="button" class="vm-button vm-button--primary" (click)="take($event, field.value.trim())">Done</button>
  `,
})
export class LinkPopover {
  readonly address = input('');

  private readonly handle = inject<OverlayHandle<string>>(OverlayHandle);
  protected readonly isInvalid = signal(false);

  protected take(event: Event, typed: string): void {
    if ((event as KeyboardEvent).isComposing) return;
    event.preventDefault();
    const address = webAddressOf(typed.replace(/\s/g, '%20'));
    if (typed && !address) this.isInvalid.set(true);
    else void this.handle.dismiss(address ?? '');
  }
}
