import { ChangeDetectionStrategy, Component, computed, Injectable, inject, input } from '@angular/core';
import { KeyboardOwner } from '../keyboard';
import { OverlayHandle } from './overlay-handle';
import { Overlays } from './overlays';

/** Plain text, or pieces of it. */
export type AlertText = string | readonly (string | { bold: string })[];

export interface Alert {
  header?: string;
  /** A function may read signals: what it gives can change while the alert is open. */
  message: AlertText | (() => AlertText);
  /** While an alert with this id is open or waiting, another is dropped. */
  id?: string;
}

/**
 * Notices that the person confirms with "OK". Several come one after another. Most come by themselves, so they wait for a
 * pause in the person's writing, and no button is ready for the next key.
 */
@Injectable({ providedIn: 'root' })
export class Alerts {
  private readonly overlays = inject(Overlays);
  private readonly keyboard = inject(KeyboardOwner);
  private readonly ids = new Set<string | undefined>();
  private last: Promise<unknown> = Promise.resolve();

  async present({ header, message, id }: Alert): Promise<void> {
    if (id && this.ids.has(id)) return;
    this.ids.add(id);
    const options = { ariaLabel: header ?? 'Notice', inputs: { header, message } };
    const show = async () => {
      await this.keyboard.pause();
      await this.overlays.open(AlertDialog, options).didDismiss;
    };
    await (this.last = this.last.then(show));
    this.ids.delete(id);
  }
}

@Component({
  selector: 'app-alert',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { class: 'vm-dialog vm-dialog--ask' },
  styles: `
    .vm-dialog__body {
      overflow-wrap: anywhere;
    }
    .vm-dialog__body:first-child {
      padding-top: var(--vm-7);
    }
    .bold {
      font-weight: 600;
      color: var(--vm-text);
      unicode-bidi: isolate;
    }
    footer {
      padding-top: var(--vm-7);
      box-shadow: none;
    }
    button {
      min-width: 80px;
    }
  `,
  template: `
    @if (header()) {
      <header class="vm-dialog__head">
        <h2 class="vm-dialog__title">{{ header() }}</h2>
      </header>
    }
    <div class="vm-dialog__body" role="alert">
      @for (piece of pieces(); track $index) {
        <span [class.bold]="piece.isBold" [textContent]="piece.text"></span>
      }
    </div>
    <footer class="vm-dialog__foot" tabindex="-1" cdkFocusInitial>
      <button type="button" class="vm-button vm-button--primary" (click)="handle.dismiss()">OK</button>
    </footer>
  `,
})
class AlertDialog {
  readonly header = input<string>();
  readonly message = input.required<Alert['message']>();
  protected readonly pieces = computed(() => {
    const message = this.message();
    const text = typeof message === 'function' ? message() : message;
    return [text].flat().map((piece) => (typeof piece === 'string' ? { text: piece } : { text: piece.bold, isBold: true }));
  });
  protected readonly handle = inject(OverlayHandle);
}
