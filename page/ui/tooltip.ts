import { NgTemplateOutlet } from '@angular/common';
import { type ConnectedPosition, Overlay, type OverlayRef } from '@angular/cdk/overlay';
import { ComponentPortal } from '@angular/cdk/portal';
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  Directive,
  ElementRef,
  type OnDestroy,
  inject,
  input,
  TemplateRef,
} from '@angular/core';

const DELAY_MS = 450;
const ENDING_EVENTS = ['mouseleave', 'blur', 'pointerdown'];
const PLACES: ConnectedPosition[] = [
  { originX: 'center', originY: 'bottom', overlayX: 'center', overlayY: 'top', offsetY: 8 },
  { originX: 'center', originY: 'top', overlayX: 'center', overlayY: 'bottom', offsetY: -8, panelClass: 'is-above' },
];

/** Plain text, or a template, shown at an element under the pointer or with the keyboard's focus. It is no accessible label, and is not read out. */
@Directive({
  selector: '[appTooltip]',
  host: {
    '(mouseenter)': 'showSoon()',
    '(focus)': 'showForKeyboard()',
  },
})
export class Tooltip implements OnDestroy {
  readonly appTooltip = input.required<string | TemplateRef<unknown> | null | undefined>();
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly overlay = inject(Overlay);
  private shown?: OverlayRef;
  /** Exists from the wish for a tip to its end. Most elements never get that far, and every bubble has one. */
  private wish?: AbortController;

  ngOnDestroy(): void {
    this.hide();
  }

  protected showForKeyboard(): void {
    if (this.element.matches(':root:not([data-by-mouse]) :focus-visible')) this.showSoon();
  }

  protected showSoon(): void {
    this.hide();
    this.wish = new AbortController();
    const { signal } = this.wish;
    const timer = setTimeout(() => this.show(), DELAY_MS);
    signal.addEventListener('abort', () => clearTimeout(timer));
    for (const type of ENDING_EVENTS) this.element.addEventListener(type, () => this.hide(), { signal });
    this.element.ownerDocument.addEventListener('keydown', () => this.hide(), { signal, capture: true });
  }

  private hide(): void {
    this.wish?.abort();
    this.wish = undefined;
    this.shown?.dispose();
    this.shown = undefined;
  }

  private show(): void {
    if (!this.appTooltip()) return;
    this.shown = this.overlay.create({
      panelClass: 'vm-tip-pane',
      scrollStrategy: this.overlay.scrollStrategies.close(),
      positionStrategy: this.overlay
        .position()
        .flexibleConnectedTo(this.element)
        .withPositions(PLACES)
        .withFlexibleDimensions(false)
        .withViewportMargin(4),
    });
    this.shown.attach(new ComponentPortal(Tip)).setInput('source', this.appTooltip);
  }
}

@Component({
  selector: 'app-tip',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [NgTemplateOutlet],
  host: { class: 'vm-tip', 'aria-hidden': 'true', dir: 'auto' },
  template: `
    @if (template(); as content) {
      <ng-container [ngTemplateOutlet]="content" />
    } @else {
      <span>{{ text() }}</span>
    }
  `,
})
class Tip {
  /** The element may come to mean something else while its tip is shown. */
  readonly source = input.required<Tooltip['appTooltip']>();
  protected readonly text = computed(() => this.source()());
  protected readonly template = computed(() => {
    const text = this.text();
    return text instanceof TemplateRef ? text : null;
  });
}
