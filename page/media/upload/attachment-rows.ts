import { inject, Injectable } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { appendThumbPrefix } from '@core/files/media-rules';
import {
  canPostInGroup,
  isUploadUnfinished,
  type MediaRecord,
  MediaType,
  MessageStatus,
  NO_ATTACHMENT,
  quoteOf,
  QuoteType,
  type RelayJson,
} from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { mediaRowOf } from '@db/tables/messages/media.table';
import type { RowWrite } from '@db/worker/message-operations';
import { MessageOrderingControlService } from '@relay/connection/message-ordering-control.service';
import { KeyedQueue } from '@relay/keyed-queue';
import { OutgoingMessages } from '@relay/outgoing/outgoing-messages';
import { laterThan } from '@relay/outgoing/outgoing-records';
import { concatMap, filter, merge, type Observable } from 'rxjs';

/** Plain files, from which the bubble is drawn and another attempt starts. Null deletes one, undefined leaves it as it is. */
interface KeptFiles {
  thumbnail?: Blob | null;
  content?: Blob | null;
}

export interface WaitingMessage {
  readonly record: RelayJson;
  readonly files: readonly RowWrite<MediaRecord>[];
}

interface Upload {
  readonly message: RelayJson;
  readonly fields: Partial<RelayJson>;
}

/** The stored rows of a message whose files have yet to go up, from its waiting bubble to its publication. */
@Injectable({ providedIn: 'root' })
export class AttachmentRows {
  private readonly db = inject(DbOperationService);
  private readonly outgoing = inject(OutgoingMessages);
  private readonly conversations = inject(ConversationListModel);
  private readonly users = inject(UserState);
  private readonly ordering = inject(MessageOrderingControlService);
  private readonly dataShareService = inject(DataShareService);

  /** Those that have come up and wait for their publication, by conversation. */
  private readonly uploads = new Map<string, Upload[]>();
  private readonly publications = new KeyedQueue();

  /**
   * The record without any address, and the files that are to be stored with it. What an edit replaces by another file stays with
   * the row until that is up.
   */
  async waiting(record: RelayJson, files: Required<KeptFiles>): Promise<WaitingMessage> {
    const replaced = record.uploadStatus === 'pending' && isEdit(record) ? await this.versionOf(record) : undefined;
    const waiting: RelayJson = {
      ...record,
      ...NO_ATTACHMENT,
      ...thumbnailFlags(!!files.thumbnail),
      isContentExists: false,
      errorOccured: false,
      quoteThumbUrl: '',
      // The store refuses to go back to an older version.
      ...(replaced && { replaced, modifyAt: replaced.message.modifyAt }),
    };
    return { record: waiting, files: writesOf(record, files) };
  }

  /** Notes what has become known of the file, and stores it in the same step. Gives the row as it is now. */
  async update(row: RelayJson, fields: Partial<RelayJson>, files: KeptFiles, signal: AbortSignal): Promise<RelayJson> {
    signal.throwIfAborted();
    const { messageId } = row;
    const write = ({ thumbnail, content }: KeptFiles) => {
      const flags = thumbnail === undefined ? {} : thumbnailFlags(!!thumbnail);
      const writes = writesOf(row, { thumbnail, content });
      return this.db.messageTable.updateFieldsInMessageDB({ messageId, ...flags, ...fields }, writes);
    };
    // A file that can't be stored is missing in the bubble; the message can be sent all the same.
    const withoutFiles = { thumbnail: files.thumbnail && null, content: files.content && null };
    return (await write(files).catch(() => write(withoutFiles))) ?? row;
  }

  /** For another attempt: a new message moves to the end of its conversation, an edit keeps its place. Null when one is under way. */
  async renew(message: RelayJson, uploadStatus: 'pending' | 'inProgress'): Promise<RelayJson | null> {
    const [{ messageTable }, { messageId }] = [this.db, message];
    if (isEdit(message)) return messageTable.updateFieldsInMessageDB({ messageId, uploadStatus });
    const [sequenceId, now] = [await this.ordering.getMaxSequenceId(), Date.now()];
    return messageTable.renewFailed(messageId, { uploadStatus, sequenceId, createAt: now, modifyAt: now });
  }

  /**
   * Publishes the message with what its upload gave, unless it was deleted or replaced meanwhile. All that are up by the time of their
   * turn at the database are stored in one step, and so reach the others together as well.
   */
  async complete(message: RelayJson, fields: Partial<RelayJson>): Promise<void> {
    const { conversationRefId: id } = message;
    const upload = { message, fields };
    this.uploads.set(id, [...(this.uploads.get(id) ?? []), upload]);
    const hindrances = await this.publications.refresh(id, () => {
      const uploads = this.uploads.get(id) ?? [];
      this.uploads.delete(id);
      return this.publishOrTell(uploads);
    });
    if (hindrances.has(upload)) throw hindrances.get(upload);
  }

  /** Gives what kept those that can't go, each of which keeps none of the others. */
  private async publishOrTell(uploads: readonly Upload[]): Promise<Map<Upload, unknown>> {
    const hindrances = new Map<Upload, unknown>();
    const publish = async (together: readonly Upload[]): Promise<void> => {
      try {
        await this.publish(together);
      } catch (error) {
        if (together.length === 1) hindrances.set(together[0], error);
        else for (const alone of together) await publish([alone]);
      }
    };
    await publish(uploads);
    return hindrances;
  }

  private async publish(uploads: readonly Upload[]): Promise<void> {
    const stored = await Promise.all(uploads.map(({ message }) => this.unfinished(message.messageId)));
    const rows = stored.filter((row) => !!row);
    if (rows.length === 0) return;
    const records = stored.flatMap((row, index): RelayJson[] => {
      if (!row) return [];
      const modifyAt = isEdit(row) ? laterThan(row, Date.now()) : row.modifyAt;
      const done = { modifyAt, messageStatus: MessageStatus.pending, uploadStatus: 'completed', errorOccured: false } as const;
      // Like a text, it takes its place once the relay has it.
      const isOnItsWay = !isEdit(row) || row.isOnItsWay;
      return [{ ...row, ...uploads[index].fields, ...done, isOnItsWay, replaced: undefined }];
    });
    const [conversation] = rows.map((row) => this.writableConversationOf(row));
    // Until here a retry could need the copies.
    const files = rows.filter(({ isContentExists }) => !isContentExists).map((row) => writeOf(row, MediaType.content, null));
    await this.outgoing.send(records, conversation, { files });
  }

  /** Throws when the user may not write there any more. Threads stay open where only admins may write. */
  writableConversationOf({ conversationRefId, threadId }: RelayJson): Conversation {
    const conversation = this.conversations.getConversationById(conversationRefId);
    const isOpen = conversation && !conversation.isCutOff;
    if (isOpen && (threadId || canPostInGroup(conversation, this.users.getCurrentUserLinkId()))) return conversation;
    throw new Error('The conversation takes no more messages');
  }

  /** Emits when the row waits no longer: it was deleted, alone or with its chat, or another version has taken its place. */
  noLongerWaiting({ messageId }: RelayJson): Observable<unknown> {
    const { messageTable } = this.db;
    return merge(
      messageTable.onMessageDbChanges().pipe(filter((row) => row.messageId === messageId && !isUploadUnfinished(row))),
      this.dataShareService.singleMessageDelete$.pipe(filter((id) => id === messageId)),
      this.dataShareService.historyDeleted$.pipe(filter(({ messageIds }) => messageIds.includes(messageId))),
    ).pipe(
      concatMap(() => messageTable.getStoredById(messageId).catch(() => undefined)),
      filter((stored) => stored === null || (!!stored && !isUploadUnfinished(stored))),
    );
  }

  /**
   * The message offers another attempt, or is again what it was before the edit, whose text is kept. Never rejects: the table logs what it can't
   * write, and then the upload can still be stopped, or goes on at the next start.
   */
  async fail(messageId: string): Promise<void> {
    const stored = await this.unfinished(messageId).catch(() => null);
    if (!stored) return;
    const { messageTable } = this.db;
    if (!stored.replaced) {
      await messageTable.updateFieldsInMessageDB({ messageId, uploadStatus: 'failed' }).catch(() => undefined);
      return;
    }
    const { message, ...files } = stored.replaced;
    const belongings = { files: writesOf(message, files) };
    await messageTable.saveTogether([{ ...message, unsentText: stored.msg }], belongings).catch(() => undefined);
  }

  /** Null when the message is gone, or is no longer on its way up. */
  async unfinished(messageId: string): Promise<RelayJson | null> {
    const stored = await this.db.messageTable.getStoredById(messageId);
    return stored && isUploadUnfinished(stored) ? stored : null;
  }

  async read({ messageId }: RelayJson, kind: MediaType): Promise<Blob | null> {
    const id = appendThumbPrefix(messageId, kind);
    return (await this.db.mediaTable.getAttachmentAsBlob(id).catch(() => null)) ?? null;
  }

  private async versionOf(edit: RelayJson): Promise<RelayJson['replaced']> {
    const [message, thumbnail, content] = await Promise.all([
      this.db.messageTable.getStoredById(edit.messageId),
      this.read(edit, MediaType.thumb),
      this.read(edit, MediaType.content),
    ]);
    return message ? { message, thumbnail, content } : undefined;
  }
}

function writesOf(message: RelayJson, { thumbnail, content }: KeptFiles): RowWrite<MediaRecord>[] {
  return [
    ...(thumbnail === undefined ? [] : [writeOf(message, MediaType.thumb, thumbnail)]),
    ...(content === undefined ? [] : [writeOf(message, MediaType.content, content)]),
  ];
}

function writeOf(message: RelayJson, type: MediaType, file: Blob | null): RowWrite<MediaRecord> {
  return { id: appendThumbPrefix(message.messageId, type), ...(file && { row: mediaRowOf(message, file, type) }) };
}

function thumbnailFlags(hasThumb: boolean): Partial<RelayJson> {
  return { isThumbExists: hasThumb, isThumbDecrypted: hasThumb, isThumbDownloadCompleted: hasThumb };
}

function isEdit(message: RelayJson): boolean {
  return quoteOf(message).quoteType === QuoteType.edited;
}
