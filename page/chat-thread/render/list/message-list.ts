import {
  afterRenderEffect,
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  untracked,
  viewChild,
} from '@angular/core';
import { CleanedHtml } from '@ui/markdown/safe-html.pipe';
import { ChatThreadState, ColumnScroll, elementId, MessageWindow, PhoneHistory } from '../../core';
import { MessageListRow } from './message-list-row';
import { PagingSentinel } from './paging-sentinel';

/** The scrolling list of a column's messages, under whatever leads to older ones. */
@Component({
  selector: 'app-message-list',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [MessageListRow, PagingSentinel],
  providers: [CleanedHtml],
  host: {
    class: 'chat-thread-content',
    '[id]': 'id()',
    '[attr.aria-busy]': '!state.initialMsgLoadCompleted()',
    '(copy)': 'copyAsPlainText($event)',
  },
  template: `
    <div #content class="chat chat-wrapper">
      <div class="intersection-spinner">
        @if (state.initialMsgLoadCompleted()) {
          @if (!state.isOldestMsgLoadedFromDb()) {
            <app-paging-sentinel kind="db" />
          } @else if (history.isOnlyOnPhone()) {
            <p class="load-message">Use Velmora on your phone to see older messages</p>
          } @else if (history.mayHaveMore()) {
            <app-paging-sentinel kind="mobile" />
          }
        }
      </div>
      @for (row of window.chats(); track row) {
        <app-message-list-row [row]="row" />
      }
    </div>
  `,
  styles: `
    /* ColumnScroll holds the reader's place; the browser's own anchoring gives up at the very top. */
    :host {
      overflow-anchor: none;
      overflow-x: hidden;
    }
    /* As flex items, all rows would be laid out anew whenever one comes or goes. */
    .chat {
      display: block;
      container-type: inline-size;
    }
    .intersection-spinner {
      display: grid;
      place-items: end center;
      min-height: calc(var(--room-for-announcement, 0px) + 38px);
      padding-bottom: var(--vm-4);
    }
    p.load-message {
      margin: 0;
    }
  `,
})
export class MessageList {
  protected readonly state = inject(ChatThreadState);
  protected readonly window = inject(MessageWindow);
  protected readonly history = inject(PhoneHistory);

  private readonly content = viewChild.required<ElementRef<HTMLElement>>('content');

  protected readonly id = computed(() => elementId('chat-thread-content', this.state.chatType()));

  constructor() {
    const scroll = inject(ColumnScroll);
    const host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    effect((onCleanup) => onCleanup(scroll.attach(host, this.content().nativeElement)));
    const keepPlaceAtNewRows = () => {
      // An emptied list has no place to keep, and measuring it would hold up the reading of the next page.
      if (this.window.chats().length > 0) untracked(() => scroll.keepPlace());
    };
    // Before the drawing too: a scroll whose event is still to come would be lost if the list gets shorter.
    effect(keepPlaceAtNewRows);
    afterRenderEffect(keepPlaceAtNewRows);
  }

  protected copyAsPlainText(event: ClipboardEvent): void {
    const text = getSelection()?.toString();
    if (!text || !event.clipboardData) return;
    event.clipboardData.setData('text/plain', text);
    event.preventDefault();
  }
}
