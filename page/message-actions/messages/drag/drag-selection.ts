import { ElementRef, inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { canShowDragForwardHandle, ChatThreadState, MessageWindow } from '@chat-thread/core';
import { clicksAround } from '@ui/clicks-around';
import { KeyboardOwner, ShortcutRank } from '@ui/keyboard';
import { MessageLayout, type RelayJson } from '@core/records';
import { fromEvent } from 'rxjs';

/**
 * The messages of a column that are ticked to be dragged together, until a drop of theirs is confirmed. It keeps those
 * that paging takes off the screen.
 */
@Injectable()
export class DragSelection {
  private readonly state = inject(ChatThreadState);
  private readonly window = inject(MessageWindow);

  private readonly selected = this.state.dragForwardMultiSelect;
  /** The message of the last plain click. */
  private anchorId: string | null = null;

  constructor() {
    const element = inject<ElementRef<Element>>(ElementRef).nativeElement;
    const clear = ({ key }: KeyboardEvent) => key === 'Escape' && this.clearDragForwardMultiSelect();
    inject(KeyboardOwner).addShortcut(ShortcutRank.DragSelection, clear);
    // Beside a picture, the viewer would take the press before the dispatcher sees it.
    fromEvent<KeyboardEvent>(element, 'keydown')
      .pipe(takeUntilDestroyed())
      .subscribe((event) => {
        const isMeant = event.key === 'Escape' && !event.defaultPrevented && this.state.threadShell() === 'modal';
        if (isMeant && this.clearDragForwardMultiSelect()) event.preventDefault();
      });
    clicksAround(element)
      .pipe(takeUntilDestroyed())
      .subscribe(({ isInside, isInOverlay }) => isInside || isInOverlay || this.clearDragForwardMultiSelect());
    this.window.removed$.pipe(takeUntilDestroyed()).subscribe((messageId) => this.untick(messageId));
  }

  /** With Shift it ticks everything from the last ticked message to this one, and unticks nothing. */
  onDragForwardCheckboxClick(message: RelayJson, isRange: boolean): void {
    const range = isRange ? this.rangeTo(message.messageId) : [];
    if (range.length > 0) return this.tick(range);
    this.anchorId = message.messageId;
    if (this.selected().has(message.messageId)) this.untick(message.messageId);
    else this.tick([message]);
  }

  /** What a drag by this message's handle takes along, in the column's order. Taking one that is not ticked ends the selection. */
  takeWith(message: RelayJson): RelayJson[] {
    if (!this.selected().has(message.messageId)) {
      this.clearDragForwardMultiSelect();
      return [message];
    }
    return [...this.selected().values()]
      .map((ticked) => this.window.findLoadedMessageById(ticked.messageId) ?? ticked)
      .filter((ticked) => canShowDragForwardHandle(ticked, this.state.facts()))
      .sort((a, b) => (this.orderOf(a) < this.orderOf(b) ? -1 : 1));
  }

  /** Tells whether there was a selection. */
  clearDragForwardMultiSelect(): boolean {
    if (this.selected().size === 0) return false;
    this.selected.set(new Map());
    return true;
  }

  private rangeTo(messageId: string): RelayJson[] {
    const root = this.state.currentThreadRootMessage();
    const attachments = this.window.attachmentMessages().map((row) => row());
    const shown = [...(root ? [root] : []), ...attachments, ...this.window.messages()];
    const ids = shown.map((message) => message.messageId);

    const ticked = [...this.selected().keys()];
    const anchorId = ticked.find((id) => id === this.anchorId) ?? ticked.findLast((id) => id !== messageId && ids.includes(id));
    const ends = [ids.indexOf(anchorId ?? ''), ids.indexOf(messageId)];
    if (ends.includes(-1)) return [];
    return shown
      .slice(Math.min(...ends), Math.max(...ends) + 1)
      .filter((message) => canShowDragForwardHandle(message, this.state.facts()));
  }

  private tick(messages: RelayJson[]): void {
    this.selected.update((before) => new Map([...before, ...messages.map((message) => [message.messageId, message] as const)]));
  }

  private untick(messageId: string): void {
    if (this.selected().has(messageId)) this.selected.update((before) => new Map([...before].filter(([id]) => id !== messageId)));
  }

  /** The root of a thread comes first, then its attachments, then the rest. */
  private orderOf({ messageId, layout, sortingId }: RelayJson): string {
    if (this.state.isCurrentThreadRootMessage(messageId)) return '0';
    return `${layout === MessageLayout.note ? 1 : 2}${sortingId}`;
  }
}
