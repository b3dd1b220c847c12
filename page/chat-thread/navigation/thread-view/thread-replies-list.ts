import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { isThreadAttachmentMessage } from '@core/records';
import { ChatThreadState, MessageWindow } from '../../core';
import { MessageListRow, MessageStop, PagingSentinel } from '../../render';

/** A thread's replies, between whatever leads to older and to newer ones. */
@Component({
  selector: 'app-thread-replies',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [MessageListRow, MessageStop, PagingSentinel],
  styles: `
    app-paging-sentinel {
      justify-content: center;
      margin-top: var(--vm-4);
    }
    /* As a padding of the scrolling area it would make the replies jump whenever the pinned head takes the focus. */
    app-message-list-row {
      scroll-margin-top: var(--thread-pinned-stack-height);
    }
    .thread-inline-attachment {
      margin: var(--vm-2) -10px 0;
      padding: 0 10px var(--vm-3);
      border-radius: var(--vm-r-xs) var(--vm-r-lg) var(--vm-r-lg) var(--vm-r-xs);
      background: var(--vm-hover);
      box-shadow: inset 3px 0 var(--vm-accent);
    }
  `,
  template: `
    @if (state.initialMsgLoadCompleted() && !state.isOldestMsgLoadedFromDb()) {
      <app-paging-sentinel kind="db" />
    }
    <app-message-stop>
      @for (row of window.feed(); track row) {
        <app-message-list-row [row]="row" [class.thread-inline-attachment]="isAttachment(row())" />
      }
    </app-message-stop>
    @if (state.initialMsgLoadCompleted() && !state.newestMessageLoaded()) {
      <app-paging-sentinel kind="newer" />
    }
  `,
})
export class ThreadRepliesList {
  protected readonly state = inject(ChatThreadState);
  protected readonly window = inject(MessageWindow);
  protected readonly isAttachment = isThreadAttachmentMessage;
}
