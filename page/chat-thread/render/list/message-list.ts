import { ChangeDetectionStrategy, Component, effect, type ElementRef, inject, viewChild } from '@angular/core';
import { ChatThreadState, ColumnScroll, MessageWindow, PhoneHistory } from '../../core';
import { MessageListRow } from './message-list-row';
import { MessageScroller } from './message-scroller';
import { MessageStop } from './message-stop';
import { PagingSentinel } from './paging-sentinel';

/** The scrolling list of a column's messages, under whatever leads to older ones. */
@Component({
  selector: 'app-message-list',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [MessageListRow, MessageStop, PagingSentinel],
  hostDirectives: [MessageScroller],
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
      <app-message-stop>
        @for (row of window.chats(); track row) {
          <app-message-list-row [row]="row" />
        }
      </app-message-stop>
    </div>
  `,
  styles: `
    /* As flex items, all rows would be laid out anew whenever one comes or goes. */
    .chat {
      display: block;
      container-type: inline-size;
    }
    .intersection-spinner {
      display: grid;
      place-items: end center;
      min-height: calc(var(--room-at-top, 0px) + 38px);
      padding-bottom: var(--vm-4);
    }
    p.load-message {
      margin: 0;
    }
    /* Gone before it comes under what floats there. */
    app-paging-sentinel {
      animation: leave linear both;
      animation-timeline: view(block var(--room-at-top, 0px) 0px);
      animation-range: exit -50% exit -10%;
    }
    /* Without the timeline it would be gone from the start. Angular finds the name of an animation in outer rules alone. */
    @supports not (animation-timeline: view()) {
      app-paging-sentinel {
        animation: none;
      }
    }
    @keyframes leave {
      to {
        opacity: 0;
      }
    }
  `,
})
export class MessageList {
  protected readonly state = inject(ChatThreadState);
  protected readonly window = inject(MessageWindow);
  protected readonly history = inject(PhoneHistory);

  private readonly content = viewChild.required<ElementRef<HTMLElement>>('content');

  constructor() {
    const [scroll, { element }] = [inject(ColumnScroll), inject(MessageScroller)];
    effect((onCleanup) => onCleanup(scroll.attach(element, this.content().nativeElement)));
  }
}
