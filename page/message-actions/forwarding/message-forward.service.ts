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

/** A message as it is stored, with what is attached to it. */
interface Source {
  readonly message: RelayJson;
  readonly attachments: readonly Source[];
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
    // Read side by side: until the copies are stored, the end of the program would cost all of them.
    const sources = await Promise.all(messages.map(({ messageId }) => this.sourceOf(messageId, includeAttachments)));
    const copies: RelayJson[] = [];
    for (const source of sources) if (source) copies.push(...(await this.copyOf(source, conversation, place)));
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
  async attachmentsOf({ messageId }: Pick<RelayJson, 'messageId'>): Promise<RelayJson[]> {
    const replies = await this.db.threadTable.getMessageThreadBySrcMsgIds([messageId]);
    return replies
      .filter((reply) => reply.threadId === messageId && isThreadAttachmentMessage(reply))
      .filter((reply) => !isTombstone(reply) && !isUploadUnfinished(reply))
      .filter((reply) => !NEVER_COPIED.includes(normalizeContentType(reply.contentType)));
  }

  private async sourceOf(id: string, includeAttachments: boolean): Promise<Source | undefined> {
    const [message, attachments] = await Promise.all([
      this.db.messageTable.getById(id),
      includeAttachments ? this.attachmentsBelow(id, new Set([id])) : [],
    ]);
    return message && !isTombstone(message) && !isUploadUnfinished(message) ? { message, attachments } : undefined;
  }

  /** `seen` ends the circles which a peer can make of its records. */
  private async attachmentsBelow(messageId: string, seen: Set<string>): Promise<Source[]> {
    const messages = (await this.attachmentsOf({ messageId })).filter((message) => !seen.has(message.messageId));
    for (const message of messages) seen.add(message.messageId);
    const withTheirs = async (message: RelayJson) => ({
      message,
      attachments: await this.attachmentsBelow(message.messageId, seen),
    });
    return Promise.all(messages.map(withTheirs));
  }

  /** Followed by its attachments. */
  private async copyOf(
    { message, attachments }: Source,
    conversation: Addressee,
    place: Partial<RelayJson>,
  ): Promise<RelayJson[]> {
    const origin = originOf(conversation, this.users.getCurrentUserId(), this.users.getCurrentUserLinkId());
    const bare = forwardedCopyOf(message, origin, await this.ordering.getMaxSequenceId(), Date.now());
    const copies = [this.mentionNames.setMentionUsersTargetAndSenderInfo({ ...bare, ...place })];
    if (attachments.length === 0) return copies;
    const below = { ...(await this.placeIn(copies[0])), layout: MessageLayout.note };
    for (const attachment of attachments) copies.push(...(await this.copyOf(attachment, conversation, below)));
    return copies;
  }

  private async placeIn(thread: ForwardOptions['thread']): Promise<Partial<RelayJson>> {
    if (!thread) return {};
    if (typeof thread !== 'string') return this.threadService.placeIn(thread);
    const root = await this.db.messageTable.getById(thread);
    return root ? this.threadService.placeIn(root) : { threadId: thread };
  }
}
