import { inject, Injectable } from '@angular/core';
import { type DragForwardHoverTarget, DragForwardService, type DragForwardSession } from '@message-actions/drag-forward';
import { ListSections } from './list-sections';

/** Makes the sidebar's rows targets for dragged messages. The row of the conversation or thread that they come from is none. */
@Injectable()
export class ListDropRows {
  private readonly sections = inject(ListSections);

  constructor() {
    inject(DragForwardService).registerArea((hit, session) => this.targetAt(hit, session));
  }

  private targetAt(hit: Element, session: DragForwardSession): DragForwardHoverTarget | null {
    const element = hit.closest<HTMLElement>('[data-entry]');
    const item = element && this.sections.convoListItems().find(({ key }) => key === element.dataset['entry']);
    if (!element || item?.type !== 'row') return null;
    const { entry } = item;
    const destination =
      entry.type === 'thread'
        ? { conversationId: entry.conversation.id, threadId: entry.id, name: entry.name }
        : { conversationId: entry.id, threadId: null, name: entry.fullName?.trim() ?? '' };
    const isSource = entry.id === session.conversationId || entry.id === session.threadId;
    return isSource ? null : { ...destination, mode: 'forward', columnId: null, element };
  }
}
