import { afterRenderEffect, computed, Directive, effect, ElementRef, inject, untracked } from '@angular/core';
import { selectedText } from '@ui/markdown/message-clipboard';
import { ChatThreadState, ColumnScroll, elementId, MessageWindow } from '../../core';

/** Makes its host the element in which a column's messages scroll. The host hands it to `ColumnScroll`. */
@Directive({
  host: {
    class: 'chat-thread-content',
    // Marked words have a place for the keyboard.
    tabindex: '-1',
    // ColumnScroll holds the reader's place; the browser's own anchoring gives up at the very top.
    style: 'overflow-anchor: none; overflow-x: hidden',
    '[id]': 'id()',
    '[attr.aria-busy]': '!state.initialMsgLoadCompleted()',
    '(copy)': 'copyAsPlainText($event)',
  },
})
export class MessageScroller {
  protected readonly state = inject(ChatThreadState);

  readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  protected readonly id = computed(() => elementId('chat-thread-content', this.state.chatType()));

  constructor() {
    const [window, scroll] = [inject(MessageWindow), inject(ColumnScroll)];
    const keepPositionAtNewRows = () => {
      // A list that is empty, or about to be, has no place to keep, and measuring it would hold up the next page.
      if (window.feed().length > 0 && this.element.querySelector('app-message-list-row')) untracked(() => scroll.keepPosition());
    };
    // Before the drawing too: a scroll whose event is still to come would be lost if the list gets shorter.
    effect(keepPositionAtNewRows);
    afterRenderEffect(keepPositionAtNewRows);
  }

  protected copyAsPlainText(event: ClipboardEvent): void {
    const selection = getSelection();
    if (!selection?.toString() || !event.clipboardData) return;
    event.clipboardData.setData('text/plain', selectedText(selection));
    event.preventDefault();
  }
}
