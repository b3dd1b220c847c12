import { ElementRef, inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { clicksAround } from '@ui/clicks-around';
import { isArrowShortcut, isCloseShortcut } from '@core/columns';
import { isInTextEntry, KeyboardOwner, ShortcutRank } from '@ui/keyboard';
import { isMacPlatform } from '@core/device/platform';
import { ShellBridge } from '@core/shell/shell-bridge';
import { Overlays } from '@ui/overlays';
import { fromEvent } from 'rxjs';
import { ComposerEditor } from './composer';
import { ChatThreadState, ColumnActions, ColumnScroll, MessageHighlights, MessageWalk, MessageWindow } from './core';
import { ThreadNavigation, ThreadReturn } from './navigation';

/** The keys of the enabled column: to close it, leave a thread, walk along its messages, and open their menus. */
@Injectable()
export class ColumnKeys {
  private readonly state = inject(ChatThreadState);
  private readonly window = inject(MessageWindow);
  private readonly highlights = inject(MessageHighlights);
  private readonly scroll = inject(ColumnScroll);
  private readonly walk = inject(MessageWalk);
  private readonly navigation = inject(ThreadNavigation);
  private readonly ways = inject(ThreadReturn);
  private readonly editor = inject(ComposerEditor);
  private readonly overlays = inject(Overlays);
  private readonly element = inject<ElementRef<Element>>(ElementRef).nativeElement;
  private readonly actions = inject(ColumnActions);
  private readonly isInShell = inject(ShellBridge).isInShell;

  constructor() {
    const keyboard = inject(KeyboardOwner);
    keyboard.addShortcut(ShortcutRank.Column, (event) => !this.state.isCurrentColumnDisabled() && this.handleKeyDown(event));
    keyboard.addShortcut(ShortcutRank.Overlay, (event) => this.isInTopDialog(event) && this.handleKeyDown(event));
    clicksAround(this.element)
      .pipe(takeUntilDestroyed())
      .subscribe(({ event, isInside, isInOverlay }) => {
        if (isInside || !isInOverlay) this.clickOut(isInside ? event.target : null);
      });
    this.editor.changed$.pipe(takeUntilDestroyed()).subscribe(() => this.highlights.selection.set(null));
    fromEvent(this.element, 'contextmenu')
      .pipe(takeUntilDestroyed())
      .subscribe((event) => this.handleMenuKey(event));
  }

  private handleKeyDown(event: KeyboardEvent): boolean {
    if (isCloseShortcut(event, this.isInShell)) {
      if (!event.repeat) this.navigation.closeThread();
      return true;
    }
    if (event.altKey) return !event.repeat && this.handleThreadKeyboardShortcuts(event);
    const pages = { PageUp: -1, PageDown: 1 }[event.key];
    if (pages) return this.turnPage(event, pages);
    // It marks more words, or fewer.
    if (event.shiftKey) return false;
    // The composer has the keyboard after a click on a message as well. The arrows lead on from there until one writes. Other texts,
    // such as a note's, keep theirs.
    const isLent = !!this.highlights.selection() && this.editor.element.contains(event.target as Element);
    if (isInTextEntry(event) && !isLent) return false;
    if (event.key === 'ArrowRight') return this.openMenuOfSelection();
    const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    return !!step && this.walk.step(step);
  }

  /** Of the messages, unless the text is so long that it has pages itself. */
  private turnPage(event: KeyboardEvent, pages: number): boolean {
    const { scrollHeight, clientHeight } = event.target as Element;
    if (isInTextEntry(event) && scrollHeight > clientHeight) return false;
    this.scroll.scrollByPage(pages);
    return true;
  }

  private handleThreadKeyboardShortcuts(event: KeyboardEvent): boolean {
    const isBack = isArrowShortcut(event, 'Left');
    // The way here has led into the editor, which needs the keys only for its text.
    const target = event.target as Element;
    const isFree = !isInTextEntry(event) || (this.editor.element.contains(target) && !target.textContent);
    if (this.state.isConversationColumn()) return isBack && isFree && this.ways.reopenThreadFloatFromReturnContext();
    // On a Mac they mark its words.
    if (isMacPlatform() && !isFree) return false;
    if (isBack && this.ways.canShowThreadBackButton()) void this.ways.navigateBackToPreviousThreadWithinModal();
    else if (isArrowShortcut(event, 'Up')) void this.ways.backToPreviousThread();
    else return false;
    return true;
  }

  /** A thread beside a picture lies in a dialog, which keeps the keys from all columns. It gets those pressed within it. */
  private isInTopDialog(event: KeyboardEvent): boolean {
    return this.state.threadShell() === 'modal' && !!this.overlays.getTop() && event.composedPath().includes(this.element);
  }

  /** It falls on the marked message as a whole, a press of the mouse on what lies in it. */
  private handleMenuKey(event: Event): void {
    if (!this.walk.isAt(event.target) || !this.openMenuOfSelection()) return;
    event.preventDefault();
    event.stopPropagation();
  }

  private openMenuOfSelection(): boolean {
    const selection = this.highlights.selection();
    if (!selection || selection.isDate) return false;
    const message = this.scroll.isInView(selection.messageId) && this.window.findLoadedMessageById(selection.messageId);
    const bubble = this.scroll.elementOf(selection.messageId)?.querySelector('.vm-bubble');
    if (!message || !bubble) return true;
    this.walk.mark(selection);
    this.actions.onRightClick(message, bubble);
    return true;
  }

  /** A click on a message sets where the arrow keys start; any other ends the selection. */
  private clickOut(target: EventTarget | null): void {
    const row = target instanceof Element ? target.closest<HTMLElement>('app-message-list-row') : null;
    const messageId = row?.dataset['messageId'];
    const isDate = target instanceof Element && target.matches('.vm-day');
    this.highlights.selection.set(messageId ? { messageId, isDate, isMarked: false } : null);
  }
}
