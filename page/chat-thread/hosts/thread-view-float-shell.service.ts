import { Overlay, type OverlayRef } from '@angular/cdk/overlay';
import { ComponentPortal } from '@angular/cdk/portal';
import { inject, Injectable, type ViewContainerRef } from '@angular/core';
import { KeyboardOwner, ShortcutRank } from '@ui/keyboard';
import type { RelayJson } from '@core/records';
import { ExtraOverlayRegistry } from '@core/state/extra-overlay-registry';
import { type ThreadOpenRequest, ThreadViews } from '@core/state/thread-views';
import { setCurrentActiveThreadId } from '@core/device/stored-keys';
import { Subject } from 'rxjs';
import { ThreadViewFacadeService, type ThreadViewHandle } from './thread-view-facade.service';
import { ThreadViewFloatShellComponent } from './thread-view-float-shell.component';

interface FloatingWindow {
  overlay: OverlayRef;
  view: ThreadViewHandle;
}

/** The one floating thread window, and the hand-over of its view into a column. */
@Injectable({ providedIn: 'root' })
export class ThreadViewFloatShellService {
  private readonly overlay = inject(Overlay);
  private readonly facade = inject(ThreadViewFacadeService);
  private readonly threadViews = inject(ThreadViews);
  private readonly extraOverlays = inject(ExtraOverlayRegistry);

  /** The threads that the floating view asks for; it goes on asking here once it is docked. */
  readonly onMessageReplies$ = new Subject<ThreadOpenRequest>();
  /** The dock button was pressed for the thread with this root. */
  readonly dockRequested$ = new Subject<RelayJson>();

  private window?: FloatingWindow;

  constructor() {
    inject(KeyboardOwner).addShortcut(ShortcutRank.FloatingThread, (event) => event.key === 'Escape' && this.closeOnEscape());
    this.threadViews.floatCloseRequested$.subscribe(() => this.close());
  }

  isOpen(): boolean {
    return !!this.window;
  }

  /** Opens the window on a thread; an open one turns to it. Nothing happens for an unknown conversation. */
  open(request: ThreadOpenRequest): void {
    const isShown = this.window ? this.window.view.show(request) : this.create(request);
    if (isShown) this.announce(request.root);
  }

  /** Closes the window and ends its view. */
  close(): void {
    const { window } = this;
    if (!window) return;
    this.window = undefined;
    window.overlay.dispose();
    this.announce(null);
  }

  /** Moves the floating view into a column and closes the window. Null when the window doesn't show this thread. */
  dockTo(container: ViewContainerRef, rootId: string): ThreadViewHandle | null {
    if (!this.window || this.threadViews.floatingRoot()?.messageId !== rootId) return null;
    const { view } = this.window;
    view.moveTo(container, 'column');
    this.close();
    return view;
  }

  private create(request: ThreadOpenRequest): boolean {
    const overlay = this.overlay.create({
      hasBackdrop: true,
      backdropClass: 'vm-backdrop',
      panelClass: 'thread-float-shell__panel',
      positionStrategy: this.overlay.position().global().centerHorizontally().centerVertically(),
    });
    const frame = overlay.attach(new ComponentPortal(ThreadViewFloatShellComponent));
    frame.changeDetectorRef.detectChanges();
    const view = this.facade.attach(frame.instance.outlet(), 'float', request);
    if (!view) {
      overlay.dispose();
      return false;
    }
    this.window = { overlay, view };
    // The editor takes the keyboard from here, unless the person may not write.
    overlay.overlayElement.querySelector<HTMLElement>('[role="dialog"]')?.focus();

    overlay.backdropClick().subscribe(() => this.close());
    frame.instance.dockRequested.subscribe(() => this.dockRequested$.next(view.host.root()));
    view.host.updateUiInfoOnMessageRepliesClick.subscribe((next) => this.onMessageReplies$.next(next));
    view.host.updateUiInfoOnThirdColClose.subscribe(() => this.close());
    return true;
  }

  private closeOnEscape(): boolean {
    if (!this.window) return false;
    if (!this.extraOverlays.hasActiveEntries()) this.close();
    return !this.window;
  }

  private announce(root: RelayJson | null): void {
    this.threadViews.floatingRoot.set(root);
    setCurrentActiveThreadId(root?.messageId ?? '');
  }
}
