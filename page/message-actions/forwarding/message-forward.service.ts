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
import { ClosingWork } from '@core/state/closing-work';
import { UserState } from '@core/state/user-state';
import { MessageDeletedError } from '@db/db-errors';
import { DbOperationService } from '@db/db-operation.service';
import { MessageOrderingControlService } from '@relay/connection/message-ordering-control.service';
import { OutgoingMessages } from '@relay/outgoing/outgoing-messages';
import { originOf } from '@relay/outgoing/outgoing-records';
import type { Addressee } from '@relay/connection/publication-rules';
import { MessageThreadService } from '@relay/threads/message-thread.service';
import { forwardedCopyOf } from './forwarded-copy';

export interface ForwardOptions {
  /** The root of the thread in which the copies are to be replies, or its id. */
  readonly thread?: RelayJson | string | null;
  /** "Note" makes the copies attachments of that root. */
  readonly layout?: MessageLayout;
  /** False leaves the sources' own attachments behind. */
  readonly includeAttachments?: boolean;
}

/** No menu forwards these, but a peer can attach them to a message. */
const NEVER_COPIED: (MessageContentType | null)[] = [MessageContentType.call, MessageContentType.systemMessage];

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
  private readonly closingWork = inject(ClosingWork);
  private readonly logger = inject(LoggerService);

  /**
   * Gives the copies once all of them are stored in one step, their attachments too, and sure to go out in this order. Rejects when
   * nothing was stored and nothing will be sent.
   */
  forward(messages: readonly RelayJson[], conversation: Addressee, options?: ForwardOptions): Promise<RelayJson[]> {
    const sending = this.copiesOf(messages, conversation, options).then((copies) => this.outgoing.send(copies, conversation));
    return this.closingWork.hold(sending).catch((error: unknown) => {
      this.logger.error(`MessageForwardService: ${messages.length} messages were not forwarded`, error);
      throw error;
    });
  }

  /** What `forward` sends. Whatever was deleted since it was picked stays behind. */
  async copiesOf(
    messages: readonly RelayJson[],
    conversation: Addressee,
    { thread, layout, includeAttachments = true }: ForwardOptions = {},
  ): Promise<RelayJson[]> {
    const place = { ...(await this.placeIn(thread)), layout };
    const copies: RelayJson[] = [];
    for (const { messageId } of messages) {
      const source = await this.db.messageTable.getById(messageId);
      if (!source || isTombstone(source) || isUploadUnfinished(source)) continue;
      copies.push(...(await this.copyOf(source, conversation, place, includeAttachments && new Set([messageId]))));
    }
    if (copies.length === 0) throw new MessageDeletedError();
    return copies;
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

  /** Followed by its attachments, unless `seen` is false. That ends the circles which a peer can make of its records. */
  private async copyOf(
    source: RelayJson,
    conversation: Addressee,
    place: Partial<RelayJson>,
    seen: Set<string> | false,
  ): Promise<RelayJson[]> {
    const origin = originOf(conversation, this.users.getCurrentUserId(), this.users.getCurrentUserLinkId());
    const bare = forwardedCopyOf(source, origin, await this.ordering.getMaxSequenceId(), Date.now());
    const copies = [this.mentionNames.setMentionUsersTargetAndSenderInfo({ ...bare, ...place })];
    if (!seen) return copies;
    const attachments = (await this.attachmentsOf(source)).filter(({ messageId }) => !seen.has(messageId));
    for (const { messageId } of attachments) seen.add(messageId);
    const below = { ...(await this.placeIn(copies[0])), layout: MessageLayout.note };
    for (const attachment of attachments) copies.push(...(await this.copyOf(attachment, conversation, below, seen)));
    return copies;
  }

  private async placeIn(thread: ForwardOptions['thread']): Promise<Partial<RelayJson>> {
    if (!thread) return {};
    if (typeof thread !== 'string') return this.threadService.placeIn(thread);
    const root = await this.db.messageTable.getById(thread);
    return root ? this.threadService.placeIn(root) : { threadId: thread };
  }
}
