import { ChangeDetectionStrategy, Component, type ElementRef, input, linkedSignal, output, viewChild } from '@angular/core';
import { bindDialogKeys } from './dialog-keys';

type Side = 'left' | 'right';

export interface DialogButton {
  label: string;
  id?: string;
  /** Red when it is the highlighted one. */
  isDestructive?: boolean;
}

/**
 * What every question shows: a heading, what is said about it, and one or two answers. One of these is highlighted; the arrow keys
 * move the highlight and Enter presses it.
 */
@Component({
  selector: 'app-question',
  changeDetection: ChangeDetectionStrategy.OnPush,
  template: `
    <header class="vm-dialog__head">
      <ng-content select="img" />
      <h2 class="vm-dialog__title">{{ heading() }}</h2>
    </header>
    <div class="vm-dialog__body"><ng-content /></div>
    <!-- No button has the keyboard at first: a blank that is typed on would press it. -->
    <footer #foot class="vm-dialog__foot" tabindex="-1" cdkFocusInitial>
      @if (left(); as button) {
        <button
          #leftButton
          type="button"
          [attr.id]="button.id"
          [class]="classOf('left')"
          (focus)="highlighted.set('left')"
          (click)="leftPressed.emit()"
        >
          {{ button.label }}
        </button>
      }
      <button
        #rightButton
        type="button"
        [attr.id]="right().id"
        [class]="classOf('right')"
        (focus)="highlighted.set('right')"
        (click)="rightPressed.emit()"
      >
        {{ right().label }}
      </button>
    </footer>
  `,
  styles: `
    :host {
      display: contents;
    }
    footer {
      padding-top: var(--vm-7);
      box-shadow: none;
    }
    h2 {
      white-space: pre-line;
    }
    button {
      min-width: 80px;
    }
  `,
})
export class Question {
  readonly heading = input('');
  readonly left = input<DialogButton>();
  readonly right = input.required<DialogButton>();
  /** Null where no answer may be given by a mere Enter. */
  readonly initial = input<Side | null>('right');
  readonly leftPressed = output();
  readonly rightPressed = output();

  protected readonly highlighted = linkedSignal(this.initial);
  private readonly foot = viewChild.required<ElementRef<HTMLElement>>('foot');
  private readonly leftButton = viewChild<ElementRef<HTMLElement>>('leftButton');
  private readonly rightButton = viewChild<ElementRef<HTMLElement>>('rightButton');

  constructor() {
    bindDialogKeys(
      {
        ArrowLeft: () => this.highlight('left'),
        ArrowRight: () => this.highlight('right'),
        Enter: () => this.buttonAt(this.highlighted())?.click(),
      },
      (event) => this.heedWords(event),
    );
  }

  /** Who writes on has not read the question, so neither the Enter after the words answers it, nor a blank between them. */
  private heedWords({ key, target }: KeyboardEvent): void {
    if (key === ' ' && (target as Element).matches('button, input')) return;
    this.highlighted.set(null);
    this.foot().nativeElement.focus();
  }

  protected classOf(side: Side): string {
    if (this.highlighted() !== side) return 'vm-button vm-button--outlined';
    return `vm-button vm-button--${this[side]()?.isDestructive ? 'danger' : 'primary'}`;
  }

  private highlight(side: Side): void {
    const button = this.buttonAt(side);
    if (!button) return;
    this.highlighted.set(side);
    button.focus();
  }

  private buttonAt(side: Side | null): HTMLElement | undefined {
    return side ? (side === 'left' ? this.leftButton() : this.rightButton())?.nativeElement : undefined;
  }
}
