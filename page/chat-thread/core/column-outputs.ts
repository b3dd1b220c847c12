import { inject, Injectable } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import type { ThreadOpenRequest } from '@core/state/thread-views';
import { Subject } from 'rxjs';
import { ChatThreadState } from './chat-thread-state';

/** What a column asks of the page that hosts it. The front hands the streams out as its outputs. */
@Injectable()
export class ColumnOutputs {
  private readonly state = inject(ChatThreadState);

  readonly informationRequested$ = new Subject<Conversation>();
  readonly threadListRequested$ = new Subject<Conversation>();
  readonly threadRequested$ = new Subject<ThreadOpenRequest>();
  readonly closeRequested$ = new Subject<void>();

  /** Whether the host has an information panel. A request that nobody would answer gets no button. */
  get offersInformation(): boolean {
    return this.informationRequested$.observed && this.state.isConversationColumn();
  }

  get offersThreadList(): boolean {
    return this.threadListRequested$.observed && this.state.isConversationColumn();
  }

  openThread(request: ThreadOpenRequest): void {
    this.threadRequested$.next(request);
  }

  updateUiInfoOnSecondColClickEmit(): void {
    if (this.offersInformation) this.informationRequested$.next(this.state.currentSelectedConversation());
  }

  updateUiInfoOnMessageThreadsClickEmit(): void {
    this.threadListRequested$.next(this.state.currentSelectedConversation());
  }
}
