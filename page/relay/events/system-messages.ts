import { inject, Injectable } from '@angular/core';
import { constructSystemMessagePayload } from '@core/messages/message-facts';
import type { EventPayload } from '@core/records';
import { InboxProcessor } from '../incoming/inbox-processor';

/** Writes the line that tells of an event into its conversation, after all messages that are there. */
@Injectable({ providedIn: 'root' })
export class SystemMessages {
  private readonly inbox = inject(InboxProcessor);

  /** The line takes the event's id, so an event that comes twice gives one line. False the second time. */
  write(event: EventPayload, text: string, conversationId: string, groupId = ''): Promise<boolean> {
    const line = constructSystemMessagePayload(conversationId, event.id || crypto.randomUUID(), text, groupId);
    return this.inbox.addLine(line);
  }
}
