import { inject, Injectable } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { LoggerService } from '@core/logging/logger.service';
import type { Preferences } from '@core/records';
import { PreferenceDirectory } from '../directory';
import { unlessItIsGone } from '../encryption/look-ups';
import { ConversationRows } from '../conversation-rows';
import { retry } from '../retry';

/**
 * What the person has set for a conversation, as the back end has it. The conversation's row says while an answer is missing, so
 * whatever fails or is cut off is asked for again, at the next start too.
 */
@Injectable({ providedIn: 'root' })
export class ConversationPreferences {
  private readonly conversations = inject(ConversationListModel);
  private readonly rows = inject(ConversationRows);
  private readonly directory = inject(PreferenceDirectory);
  private readonly loggerService = inject(LoggerService);

  /** Resolves after the first try. Where that fails, what was `told` counts until there is an answer. */
  async renew(conversation: Conversation, told?: Preferences): Promise<void> {
    conversation.awaitsPreferences = true;
    try {
      await this.ask(conversation);
    } catch {
      await this.rows.save(conversation.updateUserPreference(told));
      this.insist(conversation);
    }
  }

  /** Asks for what an earlier run did not get. */
  resume(): void {
    for (const conversation of this.conversations.list) if (conversation.awaitsPreferences) this.insist(conversation);
  }

  private insist(conversation: Conversation): void {
    void retry(
      () => this.ask(conversation),
      (error) => this.loggerService.warn('ConversationPreferences: no answer yet about', conversation.id, error),
    );
  }

  private async ask(conversation: Conversation): Promise<void> {
    const subject = conversation.isOneToOne() ? 'user' : 'group';
    const answer = await this.directory.getUserPreferencesV2(conversation.id, subject).catch(unlessItIsGone);
    conversation.awaitsPreferences = false;
    await this.rows.save(conversation.updateUserPreference(answer?.success));
  }
}
