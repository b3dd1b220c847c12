import { inject, Injectable } from '@angular/core';
import { constructSystemMessagePayload } from '@core/messages/message-facts';
import type { EventPayload } from '@core/records';
import { InboxProcessor } from '../incoming/inbox-processor';

/** Writes the lines that tell of an event into its conversation, after all messages that are there. */
@Injectable({ providedIn: 'root' })
export class SystemMessages {
  private readonly inbox = inject(InboxProcessor);

  /** They take the event's id, so an event that comes twice gives them once. False the second time. */
  async write(event: EventPayload, texts: string[], conversationId: string, groupId = ''): Promise<boolean> {
    let isNew = true;
    for (const [index, text] of texts.entries()) {
      const id = event.id ? `${event.id}${index || ''}` : crypto.randomUUID();
      isNew = await this.inbox.addLine(constructSystemMessagePayload(conversationId, id, text, groupId));
    }
    return isNew;
  }
}
