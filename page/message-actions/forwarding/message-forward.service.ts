import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { LoggerService } from '@core/logging/logger.service';
import { normalizeContentType } from '@core/messages/content-json';
import { MentionNames } from '@core/messages/mention-names';
import {
  canPostInGroup,
  type ConversationRecord,
  isThreadAttachmentMessage,
  isUploadUnfinished,
  isTombstone,
  MessageContentType,
  MessageLayout,
  type RelayJson,
} from '@core/records';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { MessageOrderingControlService } from '@relay/connection/message-ordering-control.service';
import { OutgoingMessages } from '@relay/outgoing/outgoing-messages';
import { originOf } from '@relay/outgoing/outgoing-records';
import type { Addressee } from '@relay/connection/publication-rules';
import { MessageThreadService } from '@relay/threads/message-thread.service';
import { forwardedCopyOf } from './forwarded-copy';

export interface ForwardPublishOptions {
  /** The root of the thread in which the copy is to be a reply. */
  readonly threadId?: string | null;
  /** "Note" makes the copy an attachment of that root. */
  readonly layout?: MessageLayout;
  /** False leaves the source's own attachments behind. */
  readonly includeAttachments?: boolean;
}

/** The message was deleted after the user had picked it. */
export class MessageDeletedError extends Error {}

/** No menu forwards these, but a peer can attach them to a message. */
const NEVER_COPIED: (MessageContentType | null)[] = [MessageContentType.call, MessageContentType.systemMessage];

interface Attachment {
  readonly message: RelayJson;
  readonly attachments: readonly Attachment[];
}

/** Turns a message into a new one of the user in another place. No file is uploaded again: the copy names the same ones. */
@Injectable({ providedIn: 'root' })
export class MessageForwardService {
  private readonly outgoing = inject(OutgoingMessages);
  private readonly ordering = inject(MessageOrderingControlService);
  private readonly threadService = inject(MessageThreadService);
  private readonly conversations = inject(ConversationListModel);
  private readonly users = inject(UserState);
  private readonly mentionNames = inject(MentionNames);
  private readonly db = inject(DbOperationService);
  private readonly logger = inject(LoggerService);

  /**
   * Gives the copy's id once it is stored and sure to go out; its attachments follow after that, in their order.
   * Rejects when nothing was stored and nothing will be sent.
   */
  async publishAndInsertForwardedMessage(
    message: RelayJson,
    conversation: Addressee,
    { threadId, layout, includeAttachments = true }: ForwardPublishOptions = {},
  ): Promise<string> {
    try {
      const stored = await this.db.messageTable.getById(message.messageId);
      if (!stored || isTombstone(stored)) throw new MessageDeletedError();
      // Collected first, since the copy may itself become an attachment of one of them.
      const attachments = includeAttachments ? await this.collectAttachments(message, new Set([message.messageId])) : [];
      const copy = await this.sendCopy(message, conversation, { ...(await this.threadFields(threadId)), layout });
      void this.sendAttachments(attachments, conversation, copy.messageId);
      return copy.messageId;
    } catch (error) {
      this.logger.error(`MessageForwardService: forwarding ${message.messageId} failed`, error);
      throw error;
    }
  }

  /** Whether the user may write there. In a restricted group, threads stay open to all. Tracked. */
  isAllowForwadingMessage({ id, type }: Pick<ConversationRecord, 'id' | 'type'>, threadId?: string | null): boolean {
    const conversation = this.conversations.getConversationById(id);
    if (type !== 'oneToOne') {
      const mayPost = !!threadId || canPostInGroup(conversation, this.users.getCurrentUserLinkId());
      return mayPost && !!conversation && !conversation.hasLeftGroup;
    }
    const peer = this.users.getUserFromState(id);
    return !!peer && !peer.blocked && !conversation?.isUserDeleted;
  }

  /** Those that others could open: none that is deleted, or whose file never left this device. */
  async attachmentsOf({ messageId }: RelayJson): Promise<RelayJson[]> {
    const replies = await this.db.threadTable.getMessageThreadBySrcMsgIds([messageId]);
    return replies
      .filter((reply) => reply.threadId === messageId && isThreadAttachmentMessage(reply))
      .filter((reply) => !isTombstone(reply) && !isUploadUnfinished(reply))
      .filter((reply) => !NEVER_COPIED.includes(normalizeContentType(reply.contentType)));
  }

  /** `seen` ends the circles that a peer can make of its records. */
  private async collectAttachments(root: RelayJson, seen: Set<string>): Promise<Attachment[]> {
    const messages = (await this.attachmentsOf(root)).filter(({ messageId }) => !seen.has(messageId));
    for (const { messageId } of messages) seen.add(messageId);
    return Promise.all(messages.map(async (message) => ({ message, attachments: await this.collectAttachments(message, seen) })));
  }

  private async sendAttachments(all: readonly Attachment[], conversation: Addressee, rootId: string): Promise<void> {
    for (const { message, attachments } of all) {
      try {
        const place = { ...(await this.threadFields(rootId)), layout: MessageLayout.note };
        const copy = await this.sendCopy(message, conversation, place);
        await this.sendAttachments(attachments, conversation, copy.messageId);
      } catch (error) {
        this.logger.error(`MessageForwardService: attachment ${message.messageId} of ${rootId} was left behind`, error);
      }
    }
  }

  private async sendCopy(source: RelayJson, conversation: Addressee, place: Partial<RelayJson>): Promise<RelayJson> {
    const origin = originOf(conversation, this.users.getCurrentUserId(), this.users.getCurrentUserLinkId());
    const copy = { ...forwardedCopyOf(source, origin, await this.ordering.getMaxSequenceId(), Date.now()), ...place };
    return this.outgoing.send(this.mentionNames.setMentionUsersTargetAndSenderInfo(copy), conversation);
  }

  private async threadFields(threadId: string | null | undefined): Promise<Partial<RelayJson>> {
    if (!threadId) return {};
    const root = await this.db.messageTable.getById(threadId);
    if (!root) return { threadId };
    return {
      threadId,
      threadTitle: this.threadService.getThreadTitle(root),
      threadAvatar: this.threadService.getThreadAvatar(root),
    };
  }
}
