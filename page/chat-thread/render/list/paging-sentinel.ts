import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { MessagePaging, PhoneHistory } from '../../core';

const TEXTS = {
  db: { idle: 'Get older messages...', loading: 'Getting older messages...' },
  newer: { idle: 'Get newer messages...', loading: 'Getting newer messages...' },
  mobile: { idle: 'Get older messages from your phone...', loading: 'Connecting to your phone...' },
};

/** Stands at an end of the list and asks for more: of the store, which scrolling does too, or of the phone. */
@Component({
  selector: 'app-paging-sentinel',
  changeDetection: ChangeDetectionStrategy.OnPush,
  template: `
    <button type="button" class="load-message" [attr.aria-disabled]="isLoading()" (click)="load()">
      @if (isLoading()) {
        <i class="vm-spin"></i>
      }
      {{ text() }}
    </button>
  `,
  styles: `
    :host {
      display: flex;
    }
    .vm-spin {
      width: 14px;
      height: 14px;
      border-width: 2px;
    }
    [aria-disabled='false']:hover {
      color: var(--vm-text);
      background: var(--vm-surface);
    }
    [aria-disabled='true'] {
      cursor: default;
    }
  `,
})
export class PagingSentinel {
  readonly kind = input.required<keyof typeof TEXTS>();

  private readonly paging = inject(MessagePaging);
  private readonly history = inject(PhoneHistory);

  protected readonly isLoading = computed(() =>
    this.kind() === 'mobile'
      ? this.history.isPaginationFromMobileCallActive()
      : this.paging.loading() === (this.kind() === 'db' ? 'older' : 'newer'),
  );
  protected readonly text = computed(() => TEXTS[this.kind()][this.isLoading() ? 'loading' : 'idle']);

  protected load(): void {
    if (this.kind() === 'db') void this.paging.paginatePrevMessageFromDb();
    else if (this.kind() === 'newer') void this.paging.paginateNextMessageFromDb();
    else this.history.onLoadMessage();
  }
}
