import { Dialog, type DialogRef } from '@angular/cdk/dialog';
import { type ConnectedPosition, Overlay, type PositionStrategy } from '@angular/cdk/overlay';
import { Injectable, Injector, type Type, afterNextRender, computed, inject, signal } from '@angular/core';
import { Subject } from 'rxjs';
import { TEXT } from '../keyboard/keys';
import { OpenOverlay } from './open-overlay';
import { type DismissGuard, OverlayHandle, type OverlayKind } from './overlay-handle';

/** Where a popover opens: at the button that was pressed, at the pointer of a right-click, or at a place in the window. */
export type Anchor = Element | MouseEvent | DOMRect;

export interface OverlayOptions {
  /** For `isModalOpen` and `dismissModal`; also the id of the overlay's element. */
  id?: string;
  inputs?: Record<string, unknown>;
  /** With it the overlay is a popover, without it a modal dialog. A free popover stands where its own styles put it. */
  at?: Anchor | 'free';
  /** A popover opens below its anchor where it fits; with this, centred above it. */
  isAbove?: boolean;
  cssClass?: string | string[];
  /** Without it the overlay is named by its heading. */
  ariaLabel?: string;
  /** False: neither Escape nor a click outside closes it. */
  backdropDismiss?: boolean;
  /** False: the page beneath stays within reach of the pointer. */
  showBackdrop?: boolean;
  canDismiss?: DismissGuard;
  /** The person makes something in it: nothing but the person closes it. */
  isForm?: boolean;
  /** Lets the component inject what its opener can, such as the features of a column. */
  injector?: Injector;
}

const POPOVER_PLACES: ConnectedPosition[] = [
  { originX: 'start', originY: 'bottom', overlayX: 'start', overlayY: 'top' },
  { originX: 'end', originY: 'bottom', overlayX: 'end', overlayY: 'top' },
  { originX: 'start', originY: 'top', overlayX: 'start', overlayY: 'bottom' },
  { originX: 'end', originY: 'top', overlayX: 'end', overlayY: 'bottom' },
];
const PLACES_ABOVE: ConnectedPosition[] = [
  { originX: 'center', originY: 'top', overlayX: 'center', overlayY: 'bottom' },
  { originX: 'end', originY: 'top', overlayX: 'end', overlayY: 'bottom' },
  ...POPOVER_PLACES,
];
const WINDOW_MARGIN = 8;
/** Where the keyboard goes by a press: texts, columns that are not in use, and rows that lead to a chat. */
const PLACES = `${TEXT}, .disabled-ct, [role="navigation"] .vm-row`;

/**
 * Opens dialogs and popovers and keeps them in one stack, so that Escape closes the topmost only.
 * The opened component dresses itself: `host: { class: 'vm-dialog' }`, or `vm-popover`.
 */
@Injectable({ providedIn: 'root' })
export class Overlays {
  private readonly dialog = inject(Dialog);
  private readonly overlay = inject(Overlay);
  private readonly injector = inject(Injector);
  private readonly opened = signal<readonly OpenOverlay[]>([]);
  private count = 0;

  /** The open overlays, the topmost last. */
  readonly stack = computed<readonly OverlayHandle[]>(() => this.opened());
  readonly isAnyModalOpen = computed(() => this.stack().some(({ kind }) => kind === 'modal'));
  /** One has gone, and whoever waits for that hears of it next. */
  readonly closed$ = new Subject<void>();

  /** Opens a component. A dialog first closes the popovers, whose anchors it is about to cover. */
  open<Data = unknown>(component: Type<unknown>, options: OverlayOptions = {}): OverlayHandle<Data> {
    const kind = options.at ? 'popover' : 'modal';
    if (kind === 'modal') this.closePopovers();

    const { canDismiss, isForm } = options;
    const handle = new OpenOverlay<Data>(options.id ?? `overlay-${++this.count}`, kind, canDismiss, isForm);
    const dialog = this.dialog.open(component, {
      disableClose: true,
      restoreFocus: false,
      closeOnNavigation: false,
      hasBackdrop: options.showBackdrop ?? true,
      backdropClass: kind === 'modal' ? 'vm-backdrop' : 'vm-backdrop--clear',
      panelClass: [`app-${kind}`, options.cssClass ?? []].flat(),
      ariaLabel: options.ariaLabel,
      ariaLabelledBy: `${handle.id}-heading`,
      ariaModal: kind === 'modal',
      positionStrategy: options.at && this.placeAt(options.at, options.isAbove),
      injector: options.injector,
      providers: [{ provide: OverlayHandle, useValue: handle }],
    });
    const { overlayElement } = dialog.overlayRef;
    overlayElement.id = handle.id;
    const nameByHeading = () => overlayElement.querySelector('h2')?.setAttribute('id', `${handle.id}-heading`);
    afterNextRender(nameByHeading, { injector: this.injector });

    const entry = handle as OpenOverlay;
    // Some buttons show only under the pointer. This one stays in sight, where a press on it closes the popover.
    const opener = options.at instanceof Element ? options.at : undefined;
    opener?.classList.add('has-popover');
    this.opened.update((stack) => [...stack, entry]);
    dialog.closed.subscribe(() => {
      opener?.classList.remove('has-popover');
      this.opened.update((stack) => stack.filter((other) => other !== entry));
      this.closed$.next();
    });
    handle.attach(dialog);
    for (const [name, value] of Object.entries(options.inputs ?? {})) handle.setInput(name, value);
    if (options.backdropDismiss !== false) this.closeOnEscapeAndOutsideClick(entry, dialog);
    return handle;
  }

  getTop(kind?: OverlayKind): OverlayHandle | undefined {
    return this.stack().findLast((handle) => !kind || handle.kind === kind);
  }

  isModalOpen(id: string): boolean {
    return this.stack().some((handle) => handle.id === id);
  }

  /** Closes the overlay of that id with a role and no data. Tells whether there was one and it closed. */
  async dismissModal(role: string | undefined, id: string): Promise<boolean> {
    const handle = this.stack().findLast((handle) => handle.id === id);
    return (await handle?.dismiss(undefined, role)) ?? false;
  }

  /** Closes every dialog and popover, the topmost first, without asking their guards. */
  closeAllModal(): void {
    for (const handle of this.opened().toReversed()) handle.close();
  }

  /** Closes all for something that the person wants to see now. A form stays, with what lies over and under it: then the answer is false. */
  makeWay(): boolean {
    if (this.opened().some(({ isForm }) => isForm)) return false;
    this.closeAllModal();
    return true;
  }

  closePopovers(): void {
    for (const handle of this.opened().toReversed()) if (handle.kind === 'popover') handle.close();
  }

  private placeAt(anchor: Anchor | 'free', isAbove?: boolean): PositionStrategy {
    if (anchor === 'free') return this.overlay.position().global();
    return this.overlay
      .position()
      .flexibleConnectedTo(anchor instanceof MouseEvent ? { x: anchor.clientX, y: anchor.clientY } : anchor)
      .withPositions(isAbove ? PLACES_ABOVE : POPOVER_PLACES)
      .withFlexibleDimensions(false)
      .withPush()
      .withViewportMargin(WINDOW_MARGIN);
  }

  private closeOnEscapeAndOutsideClick(handle: OverlayHandle, dialog: DialogRef): void {
    dialog.keydownEvents.subscribe((event) => {
      if (event.key !== 'Escape' || event.defaultPrevented) return;
      event.preventDefault();
      void handle.dismiss(undefined, 'escape');
    });
    const { backdropElement } = dialog.overlayRef;
    // Whoever marks words may let go of the mouse over anything.
    let pressed: HTMLElement | undefined;
    backdropElement?.addEventListener('mousedown', (event) => (pressed = placeBeneath(event)));
    const outsideClicks$ = dialog.config.hasBackdrop ? dialog.backdropClick : dialog.outsidePointerEvents;
    outsideClicks$.subscribe((event) => {
      const isOnToast = (event.target as Element).closest('app-toasts');
      if (event.type !== 'click' || isOnToast || this.getTop() !== handle) return;
      const place = placeBeneath(event);
      const isHit = place === pressed;
      void handle.dismiss(undefined, 'backdrop').then((isClosed) => isClosed && isHit && place && press(place, event));
    });
    if (handle.kind !== 'popover') return;
    backdropElement?.addEventListener('contextmenu', (event) => {
      event.preventDefault();
      void handle.dismiss(undefined, 'backdrop');
    });
  }
}

/**
 * Nobody sees a popover's backdrop. A press on another chat or on a text is meant for that, and so are the words that follow.
 * On anything else it only closes the popover: nobody calls, deletes or ticks by that.
 */
function placeBeneath({ clientX, clientY }: MouseEvent): HTMLElement | undefined {
  const [backdrop, target] = document.elementsFromPoint(clientX, clientY);
  const place = target?.closest<HTMLElement>(`button, ${PLACES}`);
  return backdrop.matches('.vm-backdrop--clear') && place?.matches(PLACES) ? place : undefined;
}

function press(place: HTMLElement, { clientX, clientY }: MouseEvent): void {
  if (place.matches(TEXT)) place.focus({ preventScroll: true });
  const caret = place.isContentEditable && document.caretPositionFromPoint(clientX, clientY);
  if (caret) document.getSelection()!.collapse(caret.offsetNode, caret.offset);
  place.click();
}
