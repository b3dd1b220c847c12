import { inject, Injectable } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListChangeEvent as Change } from '@core/conversations/conversation-list-event';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { constructConversationFromUser } from '@core/conversations/conversation-records';
import { LoggerService } from '@core/logging/logger.service';
import type { Preferences } from '@core/records';
import { UserState } from '@core/state/user-state';
import { getParticipantsChunksList } from '@core/utils/lists';
import type { Subscription } from 'rxjs';
import { Directory, PreferenceDirectory } from '../directory';
import { unlessItIsGone } from '../encryption/look-ups';
import { ConversationRows } from '../conversation-rows';
import { KeyedQueue } from '../keyed-queue';
import { insist, RetryLine } from '../retry';

const MOST_AT_ONCE = 20;

/**
 * What the person has set for a conversation, as the back end has it, and whom it is with. The conversation's row says while an answer
 * is missing, so whatever fails or is cut off is asked for again, at the next start too.
 */
@Injectable({ providedIn: 'root' })
export class ConversationPreferences {
  private readonly conversations = inject(ConversationListModel);
  private readonly rows = inject(ConversationRows);
  private readonly users = inject(UserState);
  private readonly people = inject(Directory);
  private readonly directory = inject(PreferenceDirectory);
  private readonly loggerService = inject(LoggerService);

  private readonly firstTries = new WeakMap<Conversation, Promise<void>>();
  /** So that no answer comes after one that is newer. */
  private readonly questions = new KeyedQueue();
  private readonly line = new RetryLine();
  private newcomers?: Subscription;

  /**
   * Asks for what an earlier run did not get, and from now on about each chat that turns up. What is set for a group comes with its
   * record.
   */
  start(): void {
    void this.catchUp();
    this.newcomers = this.conversations.subject.subscribe(({ type, data }) => {
      if (type === Change.Added && data.isOneToOne()) void this.renew(data);
    });
  }

  stop(): void {
    this.newcomers?.unsubscribe();
  }

  /** Resolves after the first try. Where that fails, what was `told` counts until there is an answer. */
  renew(conversation: Conversation, told?: Preferences): Promise<void> {
    conversation.awaitsPreferences = true;
    const firstTry = this.ask(conversation).catch(async () => {
      await this.rows.save(conversation.updateUserPreference(told));
      void this.insist(conversation);
    });
    this.firstTries.set(conversation, firstTry);
    return firstTry;
  }

  /** Resolves when no first try is under way. */
  async settled(conversationId: string): Promise<void> {
    const conversation = this.conversations.getConversationById(conversationId);
    if (conversation) await this.firstTries.get(conversation);
  }

  /** A few at a time: after a long absence there can be thousands, and whatever else is asked must not wait behind them. */
  private async catchUp(): Promise<void> {
    const waiting = this.conversations.list.filter(({ awaitsPreferences }) => awaitsPreferences);
    for (const chunk of getParticipantsChunksList(waiting, MOST_AT_ONCE))
      await Promise.all(chunk.map((conversation) => this.insist(conversation)));
  }

  private insist(conversation: Conversation): Promise<void> {
    const onFailure = (error: unknown) =>
      this.loggerService.warn('ConversationPreferences: no answer yet about', conversation.id, error);
    return insist(() => this.ask(conversation), onFailure, this.line);
  }

  private ask(conversation: Conversation): Promise<void> {
    return this.questions.refresh(conversation.id, () => this.fetch(conversation));
  }

  private async fetch(conversation: Conversation): Promise<void> {
    const { id } = conversation;
    const isChat = conversation.isOneToOne();
    const person = isChat && (this.users.getUserFromState(id) ?? (await this.people.fetchUser(id).catch(unlessItIsGone)));
    if (person) conversation.initOrUpdate(constructConversationFromUser(person));
    const answer = await this.directory.getUserPreferencesV2(id, isChat ? 'user' : 'group').catch(unlessItIsGone);
    conversation.awaitsPreferences = false;
    await this.rows.save(conversation.updateUserPreference(answer?.success));
  }
}
