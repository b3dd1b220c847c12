import { inject, Injectable } from '@angular/core';
import { constructSystemMessagePayload } from '@core/messages/message-facts';
import { type EventPayload, lineIdOf, type RelayJson } from '@core/records';
import { InboxProcessor } from '../incoming/inbox-processor';

interface Target extends Pick<RelayJson, 'groupId' | 'isEntry'> {
  conversationId: string;
}

/** Writes the lines that tell of an event into its conversation, after the messages that are there. */
@Injectable({ providedIn: 'root' })
export class SystemMessages {
  private readonly inbox = inject(InboxProcessor);

  /** They take the event's id, so an event that comes twice gives them once. False the second time. */
  async write(event: EventPayload, texts: string[], { conversationId, groupId, isEntry }: Target): Promise<boolean> {
    let isNew = true;
    for (const [index, text] of texts.entries()) {
      const line = constructSystemMessagePayload(conversationId, lineIdOf(event, index), text, groupId);
      const time = event.time ?? line.createAt;
      isNew = await this.inbox.addLine({ ...line, createAt: time, modifyAt: time, isEntry });
    }
    return isNew;
  }
}
