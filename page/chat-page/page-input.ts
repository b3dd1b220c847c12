import { DOCUMENT, Injectable, inject } from '@angular/core';
import { WindowEvents } from '@account/host/window-events.service';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ChatThreadInfoList } from '@core/columns';
import { isShortcut, KeyboardOwner, ShortcutRank } from '@ui/keyboard';
import { ExtraOverlayRegistry } from '@core/state/extra-overlay-registry';
import { Overlays } from '@ui/overlays';
import { fromEvent } from 'rxjs';

const MOUSE_BACK_AND_FORWARD = [3, 4];

/** The keys and clicks that belong to the page as a whole. */
@Injectable()
export class PageInput {
  private readonly columns = inject(ChatThreadInfoList);
  private readonly document = inject(DOCUMENT);
  private readonly extraOverlays = inject(ExtraOverlayRegistry);
  private readonly overlays = inject(Overlays);

  constructor() {
    const keyboard = inject(KeyboardOwner);
    keyboard.addShortcut(ShortcutRank.FocusMode, (event) => this.isFreeEscape(event) && this.leaveFocusMode());
    keyboard.addShortcut(ShortcutRank.Page, (event) => this.isFreeEscape(event) && this.disableColumns());
    keyboard.addShortcut(ShortcutRank.Overlay, (event) => isShortcut(event, 'k') && this.pressNewChat());
    // Composed words belong to their draft, which outlasts the program.
    inject(WindowEvents)
      .appClosedCall.pipe(takeUntilDestroyed())
      .subscribe(() => keyboard.endWords());

    fromEvent<MouseEvent>(this.document, 'click', { capture: true })
      .pipe(takeUntilDestroyed())
      .subscribe((event) => this.focusModeClickGuard(event));
    fromEvent<MouseEvent>(this.document, 'mouseup')
      .pipe(takeUntilDestroyed())
      .subscribe((event) => this.handleMouseUp(event));
  }

  /** An Escape that no floating window or panel could be meant by. */
  private isFreeEscape(event: KeyboardEvent): boolean {
    return event.key === 'Escape' && !this.extraOverlays.hasActiveEntries();
  }

  private leaveFocusMode(): boolean {
    if (!this.columns.isFocusModeActive()) return false;
    this.columns.exitFocusMode();
    return true;
  }

  /** The list gets the keyboard, so without one the column keeps it. */
  private disableColumns(): boolean {
    if (!this.columns.enabledColumn() || this.columns.isNotActiveConversationList()) return false;
    this.columns.addFocusToColumn('');
    return true;
  }

  /** The list offers no new chat while it shows a search or the hidden chats. */
  private pressNewChat(): boolean {
    if (!this.overlays.makeWay()) return true;
    const button = this.document.getElementById('contactIcon');
    if (!button) return true;
    this.leaveFocusMode();
    button.click();
    return true;
  }

  /** In focus mode, a click beside the focused column ends the mode and does nothing else. */
  private focusModeClickGuard(event: MouseEvent): void {
    if (!this.columns.isFocusModeActive() || this.overlays.isAnyModalOpen()) return;
    if (event.target instanceof Element && event.target.closest('.app-column--focus, .cdk-overlay-container')) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    this.columns.exitFocusMode();
  }

  /** The side buttons would walk through the history, back to the sign-in screens. */
  private handleMouseUp(event: MouseEvent): void {
    if (!MOUSE_BACK_AND_FORWARD.includes(event.button)) return;
    event.preventDefault();
    event.stopPropagation();
  }
}
