import { ChangeDetectionStrategy, Component, inject, input, signal, type WritableSignal } from '@angular/core';
import { webAddressOf } from '../markdown/links';
import { OverlayHandle } from '../overlays';

/** Asks where a link leads. Enter and the button take the address; an empty one takes the link away. */
@Component({
  selector: 'app-link-popover',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { class: 'vm-popover' },
  styles: `
    :host {
      display: block;
      width: 340px;
    }
    form {
      display: flex;
      gap: var(--vm-4);
      align-items: end;
    }
    .vm-field {
      flex: 1;
      min-width: 0;
    }
  `,
  template: `
    <form (submit)="take($event, field.value)">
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
          (input)="follow(field.value)"
        />
      </label>
      <button type="submit" class="vm-button vm-button--primary">Done</button>
    </form>
    @if (isInvalid()) {
      <div class="vm-field is-invalid"><span class="vm-field__note" role="alert">This is not a web address</span></div>
    }
  `,
})
export class LinkPopover {
  readonly address = input('');
  /** What is in the field, as long as it is an address: for whoever clicks beside it. */
  readonly typed = input.required<WritableSignal<string | null>>();

  private readonly handle = inject<OverlayHandle<string>>(OverlayHandle);
  protected readonly isInvalid = signal(false);

  protected follow(text: string): void {
    this.isInvalid.set(false);
    this.typed().set(addressOf(text));
  }

  protected take(event: Event, text: string): void {
    event.preventDefault();
    const address = addressOf(text);
    if (text.trim() && !address) this.isInvalid.set(true);
    else void this.handle.dismiss(address ?? '');
  }
}

function addressOf(text: string): string | null {
  return webAddressOf(text.trim().replace(/\s/g, '%20'));
}
