import { ChangeDetectionStrategy, Component, input, output } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import type { RelayJson } from '@core/records';
import type { ThreadOpenRequest } from '@core/state/thread-views';
import { ChatThreadComponent } from '@chat-thread';
import { ChatType, type ThreadShell } from '../core';

/** Holds the view of one thread, so that it can be made, and moved, outside any template. */
@Component({
  selector: 'thread-view-host',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [ChatThreadComponent],
  host: { class: 'thread-view-host', '[attr.data-thread-shell]': 'shell()' },
  template: `
    <chat-thread
      [chatType]="chatTypeOf(root())"
      [currentSelectedConversation]="conversation()"
      [currentThreadRootMessage]="root()"
      [threadShell]="shell()"
      (updateUiInfoOnMessageRepliesClick)="updateUiInfoOnMessageRepliesClick.emit($event)"
      (updateUiInfoOnThirdColClose)="updateUiInfoOnThirdColClose.emit()"
    />
  `,
  styles: `
    :host {
      display: block;
      height: 100%;
      min-width: 0;
    }
  `,
})
export class ThreadViewHostComponent {
  readonly shell = input.required<ThreadShell>();
  readonly conversation = input.required<Conversation>();
  readonly root = input.required<RelayJson>();

  /** The view asks for another thread. */
  readonly updateUiInfoOnMessageRepliesClick = output<ThreadOpenRequest>();
  /** The view asks to be closed: by its close button, or because its root was deleted. */
  readonly updateUiInfoOnThirdColClose = output<void>();

  /** The panel beside a picture may show a thread that a window beneath it shows too. */
  protected chatTypeOf({ messageId }: RelayJson): string {
    return `${ChatType.thread}_${messageId}${this.shell() === 'modal' ? '__preview' : ''}`;
  }
}
