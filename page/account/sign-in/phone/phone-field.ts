import {
  afterNextRender,
  ChangeDetectionStrategy,
  Component,
  computed,
  type ElementRef,
  input,
  signal,
  viewChild,
} from '@angular/core';
import type { CountryCode } from 'libphonenumber-js/min';
import { countriesByName, internationalForm } from './phone-number';

/** A phone number with its country. It takes the focus when it appears, and says what is wrong once it is left. */
@Component({
  selector: 'app-phone-field',
  changeDetection: ChangeDetectionStrategy.OnPush,
  styles: `
    :host {
      display: grid;
      gap: var(--vm-5);
    }
    select {
      width: 100%;
      height: 40px;
      padding: 0 var(--vm-4);
      border: 0;
      border-radius: var(--vm-r-md);
      font: inherit;
      color: var(--vm-text);
      background: var(--vm-surface-2);
      box-shadow: inset 0 0 0 1px var(--vm-line-strong);
    }
    select:focus {
      box-shadow: inset 0 0 0 2px var(--vm-accent-text);
    }
    .vm-field__note {
      min-height: 1lh;
    }
  `,
  template: `
    <select #countryField aria-label="Country" (change)="country.set(countries[countryField.selectedIndex].code)">
      @for (entry of countries; track entry.code) {
        <option [value]="entry.code" [selected]="entry.code === country()">{{ entry.name }} ({{ entry.callingCode }})</option>
      }
    </select>
    <div class="vm-field" [class.is-invalid]="error()">
      <input
        #numberField
        type="tel"
        autocomplete="tel-national"
        aria-label="Phone number"
        required
        [placeholder]="placeholder()"
        (input)="typed.set(numberField.value)"
        (blur)="isTouched.set(true)"
      />
      <div class="vm-field__note" role="alert">{{ error() }}</div>
    </div>
  `,
})
export class PhoneField {
  readonly placeholder = input('Phone number');
  /** In its international form; undefined until it is valid. */
  readonly phone = computed(() => internationalForm(this.typed(), this.country()));

  private readonly numberField = viewChild.required<ElementRef<HTMLInputElement>>('numberField');

  protected readonly countries = countriesByName();
  protected readonly country = signal<CountryCode>('US');
  protected readonly typed = signal('');
  protected readonly isTouched = signal(false);
  protected readonly error = computed(() => {
    if (!this.isTouched() || this.phone()) return '';
    return this.typed().trim() ? 'You must input a valid phone number.' : 'You must input a phone number.';
  });

  constructor() {
    afterNextRender(() => this.focus());
  }

  focus(): void {
    this.numberField().nativeElement.focus();
  }
}
