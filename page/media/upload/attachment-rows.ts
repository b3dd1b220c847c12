import { inject, Injectable } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { appendThumbPrefix } from '@core/files/media-rules';
import { canPostInGroup, isUploadUnfinished, MediaType, MessageStatus, quoteOf, QuoteType, type RelayJson } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { MessageDeletionService } from '@relay/incoming/message-deletion.service';
import { OutgoingMessages } from '@relay/outgoing/outgoing-messages';
import { laterThan, NO_ATTACHMENT } from '@relay/outgoing/outgoing-records';
import { concatMap, filter, merge, type Observable } from 'rxjs';

/** The stored rows of a message whose files have yet to go up, from its waiting bubble to its publication. */
@Injectable({ providedIn: 'root' })
export class AttachmentRows {
  private readonly db = inject(DbOperationService);
  private readonly outgoing = inject(OutgoingMessages);
  private readonly conversations = inject(ConversationListModel);
  private readonly users = inject(UserState);
  private readonly dataShareService = inject(DataShareService);
  private readonly deletionService = inject(MessageDeletionService);

  /** Stores the record without any address, with the plain files from which its bubble is drawn. An edit's former files go. */
  async begin(record: RelayJson, thumbnail: Blob | null, content: Blob | null, isShowable = false): Promise<RelayJson> {
    const [hasThumb, hasContent] = await Promise.all([
      this.keep(record, MediaType.thumb, thumbnail),
      this.keep(record, MediaType.content, content),
    ]);
    return this.db.messageTable.save({
      ...record,
      ...NO_ATTACHMENT,
      ...{ isThumbExists: hasThumb, isThumbDecrypted: hasThumb, isThumbDownloadCompleted: hasThumb },
      isContentExists: hasContent && isShowable,
      errorOccured: false,
      quoteThumbUrl: '',
    });
  }

  /** Publishes the message with what its upload gave, unless it was deleted or replaced meanwhile. */
  async complete(waiting: RelayJson, uploaded: Partial<RelayJson>): Promise<void> {
    const stored = await this.db.messageTable.getStoredById(waiting.messageId);
    if (!stored || !isUploadUnfinished(stored)) return;
    const conversation = this.writableConversationOf(stored);
    const modifyAt = quoteOf(stored).quoteType === QuoteType.edited ? laterThan(stored, Date.now()) : stored.modifyAt;
    const done = { modifyAt, messageStatus: MessageStatus.pending, uploadStatus: 'completed', errorOccured: false } as const;
    await this.outgoing.send({ ...stored, ...uploaded, ...done }, conversation);
    // Until here a retry could need the copy.
    if (!stored.isContentExists) await this.keep(stored, MediaType.content, null);
  }

  /** Throws when the user may not write there any more. Threads stay open where only admins may write. */
  writableConversationOf({ conversationRefId, threadId }: RelayJson): Conversation {
    const conversation = this.conversations.getConversationById(conversationRefId);
    const isBlocked = this.users.getUserFromState(conversationRefId)?.blocked;
    const isOpen = conversation && !conversation.hasLeftGroup && !conversation.isUserDeleted && !isBlocked;
    if (isOpen && (threadId || canPostInGroup(conversation, this.users.getCurrentUserLinkId()))) return conversation;
    throw new Error('The conversation takes no more messages');
  }

  /** Emits when the row waits no longer: it was deleted, alone or with its chat, or another version has taken its place. */
  noLongerWaiting({ messageId, conversationRefId }: RelayJson): Observable<unknown> {
    const { messageTable } = this.db;
    return merge(
      messageTable.onMessageDbChanges().pipe(filter((row) => row.messageId === messageId && !isUploadUnfinished(row))),
      this.dataShareService.singleMessageDelete$.pipe(filter((id) => id === messageId)),
      this.deletionService.historyDeleted$.pipe(filter((id) => id === conversationRefId)),
    ).pipe(
      concatMap(() => messageTable.getStoredById(messageId).catch(() => undefined)),
      filter((stored) => stored === null || (!!stored && !isUploadUnfinished(stored))),
    );
  }

  /** Never rejects: the table logs what it can't write, and an unfinished row counts as failed when it is next shown. */
  async fail(messageId: string, isStillMeant = () => true): Promise<void> {
    const stored = await this.db.messageTable.getById(messageId);
    if (!stored || !isUploadUnfinished(stored) || !isStillMeant()) return;
    await this.db.messageTable.updateFieldsInMessageDB({ messageId, uploadStatus: 'failed' }).catch(() => undefined);
  }

  async read({ messageId }: RelayJson, kind: MediaType): Promise<Blob | null> {
    const id = appendThumbPrefix(messageId, kind);
    return (await this.db.mediaTable.getAttachmentAsBlob(id).catch(() => null)) ?? null;
  }

  /** Null deletes. Answers whether the store holds the file; the message can be sent either way. */
  private async keep(message: RelayJson, kind: MediaType, file: Blob | null): Promise<boolean> {
    const { mediaTable } = this.db;
    if (file && (await mediaTable.save(message, file, kind).catch(() => null))) return true;
    await mediaTable.deleteAttachment(appendThumbPrefix(message.messageId, kind)).catch(() => undefined);
    return false;
  }
}
