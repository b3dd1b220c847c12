import { ChangeDetectionStrategy, Component, type ElementRef, input, output, viewChild } from '@angular/core';
import { Icon } from '@ui/icon';
import { IconButton } from '@ui/icon-button';
import { KeyLeadsTo } from '@ui/key-leads-to';
import { addOutline, closeOutline } from 'ionicons/icons';

/** A value in the note form with the cross that removes it; without a value, the button that adds one. Its content is its picture. */
@Component({
  selector: 'app-note-chip',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon, IconButton, KeyLeadsTo],
  host: { class: 'vm-chip vm-chip--field', '[class.is-unset]': '!value()' },
  styles: `
    :host {
      gap: 0;
      max-width: min(100%, 240px);
      padding: 0 2px 0 0;
    }
    :host(.is-unset) {
      padding: 0;
      background: none;
      box-shadow: inset 0 0 0 1px var(--vm-line-strong);
    }
    .main {
      display: flex;
      align-items: center;
      gap: var(--vm-3);
      min-width: 0;
      padding-inline: var(--vm-4) var(--vm-1);
      border-radius: inherit;
    }
    :host(.is-unset) .main {
      padding-inline-end: var(--vm-5);
    }
    :host(.is-unset) .main:enabled:hover {
      color: var(--vm-text);
      background: var(--vm-hover);
    }
    :host(.is-unset) .main:disabled {
      color: var(--vm-text-off);
    }
    .vm-icon-button {
      border-radius: inherit;
    }
  `,
  template: `
    <button #main type="button" class="main" [disabled]="!!value() && !canChange()" (click)="pressed.emit(main)">
      @if (value()) {
        <ng-content />
      } @else {
        <app-icon class="vm-icon--xs" [icon]="icons.addOutline" />
      }
      <span class="vm-cut" dir="auto">{{ value() || placeholder() }}</span>
    </button>
    @if (value()) {
      <button
        [appIconButton]="'Remove ' + value()"
        [icon]="icons.closeOutline"
        class="vm-icon-button--tiny"
        [appKeyLeadsTo]="next() ?? main"
        (click)="removed.emit()"
      ></button>
    }
  `,
})
export class NoteChip {
  readonly value = input<string | undefined>();
  readonly placeholder = input('');
  /** A press on the value offers another. */
  readonly canChange = input(false);
  /** Gives the button, for a picker to open at. */
  readonly pressed = output<Element>();
  readonly removed = output();
  /** Has the keyboard after a key has removed the value, if the chip goes with it. */
  readonly next = input<{ focus: () => void }>();

  private readonly main = viewChild.required<ElementRef<HTMLElement>>('main');
  protected readonly icons = { addOutline, closeOutline };

  focus(): void {
    this.main().nativeElement.focus();
  }
}
