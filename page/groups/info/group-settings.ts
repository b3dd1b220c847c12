import { inject, Injectable } from '@angular/core';
import { firstValueFrom } from 'rxjs';
import { ChatService, type GroupUpdate } from '@account/directory/chat.service';
import type { Conversation } from '@core/conversations/conversation';
import { DataShareService } from '@core/state/data-share.service';
import { ConversationRows } from '@relay/conversation-rows';
import { GroupRequests } from '../group-requests';

const RECORD_FIELDS = {
  group_name: 'name',
  description: 'description',
  announcement: 'announcement',
  access_preset: 'access_preset',
  ack_enabled: 'ackEnabled',
} as const satisfies Record<keyof GroupUpdate, keyof Conversation>;

@Injectable({ providedIn: 'root' })
export class GroupSettings {
  private readonly chatService = inject(ChatService);
  private readonly requests = inject(GroupRequests);
  private readonly conversationRows = inject(ConversationRows);
  private readonly dataShareService = inject(DataShareService);

  /** Asks the back end for one change, and takes it over once that agrees. Tells whether it did. */
  async change<Field extends keyof GroupUpdate>(
    group: Conversation,
    field: Field,
    value: GroupUpdate[Field],
    successText?: string,
  ): Promise<boolean> {
    const before = group[RECORD_FIELDS[field]];
    const request = firstValueFrom(this.chatService.updateGroup({ [field]: value }, group.id));
    const saved = await this.requests.attempt(request, 'Could not change the group', successText);
    if (!saved) return false;
    // An event has overtaken the answer, and may tell of somebody's later change.
    if (group[RECORD_FIELDS[field]] !== before) return true;
    await this.conversationRows.save(group.initOrUpdate({ id: group.id, [RECORD_FIELDS[field]]: saved[field] ?? value }));
    this.dataShareService.convoChange.next(group.id);
    return true;
  }
}
