import { inject, Injectable, signal } from '@angular/core';
import { firstValueFrom } from 'rxjs';
import { ChatService, type GroupUpdate } from '@account/directory/chat.service';
import type { Conversation } from '@core/conversations/conversation';
import { ClosingWork } from '@core/state/closing-work';
import { DataShareService } from '@core/state/data-share.service';
import { ConversationRows } from '@relay/conversation-rows';
import { KeyedQueue } from '@relay/keyed-queue';
import { GroupRequests } from '../group-requests';

const RECORD_FIELDS = {
  group_name: 'name',
  description: 'description',
  announcement: 'announcement',
  access_preset: 'access_preset',
  ack_enabled: 'ackEnabled',
} as const satisfies Record<keyof GroupUpdate, keyof Conversation>;

export type GroupText = 'group_name' | 'description' | 'announcement';

@Injectable({ providedIn: 'root' })
export class GroupSettings {
  private readonly chatService = inject(ChatService);
  private readonly requests = inject(GroupRequests);
  private readonly conversationRows = inject(ConversationRows);
  private readonly dataShareService = inject(DataShareService);
  private readonly closingWork = inject(ClosingWork);

  /** No change overtakes an earlier one of the same setting. */
  private readonly changes = new KeyedQueue();
  /** By group and field, what was written last, and over which texts, until the back end has answered. */
  private readonly unconfirmed = signal<Partial<Record<string, { text: string; over: readonly string[] }>>>({});

  /** As the person has left it, so that they go on from there, unless an event has told of another text since. */
  textOf(group: Conversation, field: GroupText): string {
    const stored = group[RECORD_FIELDS[field]] ?? '';
    const written = this.unconfirmed()[keyOf(group, field)];
    return written?.over.includes(stored) ? written.text : stored;
  }

  /** Like `change`. The text shows at once, and goes again if it is refused. */
  async changeText(group: Conversation, field: GroupText, text: string): Promise<boolean> {
    const key = keyOf(group, field);
    const earlier = this.unconfirmed()[key];
    // An earlier text that is on its way will stand there for a moment.
    const over = [group[RECORD_FIELDS[field]] ?? '', ...(earlier ? [...earlier.over, earlier.text] : [])];
    const written = { text, over };
    this.unconfirmed.update((all) => ({ ...all, [key]: written }));
    const isSaved = await this.change(group, field, text);
    this.unconfirmed.update((all) => (all[key] === written ? { ...all, [key]: undefined } : all));
    return isSaved;
  }

  /** Asks the back end for one change, and takes it over once that agrees. Tells whether it did. */
  change<Field extends keyof GroupUpdate>(
    group: Conversation,
    field: Field,
    value: GroupUpdate[Field],
    successText?: string,
  ): Promise<boolean> {
    return this.closingWork.holdBriefly(
      this.changes.run(keyOf(group, field), () => this.carryOut(group, field, value, successText)),
    );
  }

  private async carryOut<Field extends keyof GroupUpdate>(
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

function keyOf({ id }: Conversation, field: keyof GroupUpdate): string {
  return `${id} ${field}`;
}
