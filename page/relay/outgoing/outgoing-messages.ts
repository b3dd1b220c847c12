import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { appendThumbPrefix, shouldExistThumbInMediaDb } from '@core/files/media-rules';
import { LoggerService } from '@core/logging/logger.service';
import { MentionNames } from '@core/messages/mention-names';
import {
  DELETION_HEADER,
  isToJoin,
  isTombstone,
  isUploadUnfinished,
  type MediaRecord,
  MediaType,
  MessageContentType,
  type MessageLayout,
  MessageStatus,
  type NoteContentJson,
  noteContentOf,
  parseContentAndQuoteJson,
  type PendingDeparture,
  type PendingStatusReset,
  type RelayJson,
  withChanges,
  withNoteChange,
} from '@core/records';
import { ClosingWork } from '@core/state/closing-work';
import { UserState } from '@core/state/user-state';
import { MessageDeletedError, unlessDeleted } from '@db/db-errors';
import { DbOperationService } from '@db/db-operation.service';
import { Drafts } from '@db/drafts';
import type { Belongings, RowWrite } from '@db/worker/message-operations';
import { MessageOrderingControlService } from '../connection/message-ordering-control.service';
import { MqttConnectorService } from '../connection/mqtt-connector.service';
import { InboxQueue } from '../encryption/inbox-queue';
import { MessageDeletionService } from '../incoming/message-deletion.service';
import { KeyedQueue } from '../keyed-queue';
import { MessageInfoService } from '../receipts/message-info.service';
import { MessageReactionService } from '../reactions/message-reaction.service';
import { MessageThreadService } from '../threads/message-thread.service';
import { MessageService, MessageTooLongError } from '../publishing/message.service';
import { PendingTasks } from '../connection/pending-tasks';
import { editRecord, newTextRecord, noteEditRecord, type Origin, originOf, quoteFor, tombstoneRecord } from './outgoing-records';
import { type Addressee, showsTick } from '../connection/publication-rules';

export interface TextOptions {
  /** The root of the thread in which the message is written. */
  readonly threadRoot?: RelayJson | null;
  /** The message that it replies to with a quote. */
  readonly quoted?: RelayJson | null;
  readonly layout?: MessageLayout;
  /** Of the draft that it was written as. What is left of that is stored in the same step. */
  readonly draftId?: string;
}

export interface DraftOptions extends TextOptions {
  /** The message that it replaces, whose thread, quote and layout it keeps. */
  readonly edited?: RelayJson | null;
}

/** What is stored in the same step as the messages. */
export interface OrderBelongings extends Pick<Belongings, 'files'>, Pick<TextOptions, 'draftId'> {}

interface Leaving {
  readonly record: RelayJson;
  readonly tasks: readonly PendingDeparture[];
}

/**
 * The one road of every send, edit, deletion and reaction. Those of one conversation take it in the order of the calls.
 *
 * A member resolves once its message is stored and sure to go out, whatever becomes of the connection or the program. It
 * rejects when nothing was stored and nothing will be sent, so that the caller can give the text back.
 */
@Injectable({ providedIn: 'root' })
export class OutgoingMessages {
  private readonly messageService = inject(MessageService);
  private readonly pendingTasks = inject(PendingTasks);
  private readonly messageInfoService = inject(MessageInfoService);
  private readonly threadService = inject(MessageThreadService);
  private readonly reactionService = inject(MessageReactionService);
  private readonly deletion = inject(MessageDeletionService);
  private readonly ordering = inject(MessageOrderingControlService);
  private readonly connector = inject(MqttConnectorService);
  private readonly inboxQueue = inject(InboxQueue);
  private readonly conversations = inject(ConversationListModel);
  private readonly mentionNames = inject(MentionNames);
  private readonly users = inject(UserState);
  private readonly db = inject(DbOperationService);
  private readonly drafts = inject(Drafts);
  private readonly closingWork = inject(ClosingWork);
  private readonly logger = inject(LoggerService);

  private readonly queues = new KeyedQueue();

  /** Gives the stored row. */
  sendText(conversation: Addressee, text: string, options: TextOptions = {}): Promise<RelayJson> {
    const now = Date.now();
    return this.inTurn(conversation.id, async () =>
      this.storeAndPublish(await this.newRecord(conversation, text, options, now), conversation, options),
    );
  }

  /** The record of a text, with its place taken, but neither stored nor sent: the caller adds a file or a link to it. */
  draft(conversation: Addressee, text: string, { edited, ...options }: DraftOptions): Promise<RelayJson> {
    const now = Date.now();
    return this.inTurn(conversation.id, async () => {
      if (!edited) return this.newRecord(conversation, text, options, now);
      const target = await this.editable(edited);
      return this.mentionNames.setMentionUsersTargetAndSenderInfo(editRecord(this.origin(conversation), target, text, now));
    });
  }

  /** `target` is the message as it is stored. With `dropsAttachment` a message with a file or a link becomes a text. */
  editText(
    conversation: Addressee,
    target: RelayJson,
    text: string,
    { dropsAttachment = false, draftId }: { dropsAttachment?: boolean; draftId?: string } = {},
  ): Promise<RelayJson> {
    return this.inTurn(conversation.id, async () => {
      const record = editRecord(this.origin(conversation), await this.editable(target), text, Date.now(), dropsAttachment);
      const edit = this.mentionNames.setMentionUsersTargetAndSenderInfo(record);
      const files = dropsAttachment ? removalsOf(target.messageId, [MediaType.content, MediaType.thumb]) : [];
      return this.storeAndPublish(edit, conversation, { files, draftId });
    });
  }

  /** The record of a note, as `draft` gives that of a text. Its followers are whom it mentions. */
  draftNote(
    conversation: Addressee,
    content: NoteContentJson,
    { threadRoot, layout }: Omit<TextOptions, 'quoted'> = {},
  ): Promise<RelayJson> {
    const now = Date.now();
    return this.inTurn(conversation.id, async () => {
      const record = newTextRecord(this.origin(conversation), '', await this.ordering.getMaxSequenceId(), now);
      const note = { ...record, ...(threadRoot && this.threadService.placeIn(threadRoot)), ...(layout && { layout }) };
      return this.asNote(note, content);
    });
  }

  /**
   * `changeOf` gets the content as it is stored when the turn comes, so that what others changed meanwhile stays.
   * Null when the note has been deleted.
   */
  editNote(
    conversation: Addressee,
    messageId: string,
    changeOf: (content: NoteContentJson) => Partial<NoteContentJson>,
  ): Promise<RelayJson | null> {
    return this.inTurn(conversation.id, async () => {
      const target = await this.db.messageTable.getStoredById(messageId);
      if (target?.contentType !== MessageContentType.note) return null;
      const edit = this.noteEdit(conversation, target, changeOf(noteContentOf(target)));
      return (await this.storeAndPublish(edit, conversation).catch(unlessDeleted)) ?? null;
    });
  }

  /**
   * For a version of a note that has come from another device. Where the newest one lacks something that this device or its phone
   * has written, or is theirs, the note goes out anew: once for all that came together.
   */
  joinNote(version: RelayJson): Promise<void> {
    return this.inTurn(version.conversationRefId, async () => {
      const conversation = this.conversations.getConversationById(version.conversationRefId);
      const note = await this.db.messageTable.joinNote(version);
      const ownIds = [this.users.getCurrentUserId(), this.users.getCurrentUserLinkId()];
      if (!note || !isToJoin(note, ownIds) || !conversation || conversation.isCutOff) return;
      const record = this.noteEdit(conversation, note, {});
      try {
        const { leaving } = await this.store([record], conversation);
        // The person hasn't read yet what their program joins.
        if (this.messageInfoService.shouldPublishAckStatus(version)) await this.messageInfoService.receivedHere(version);
        void this.inboxQueue.caughtUp().then(() => this.publish(leaving));
      } catch (error) {
        // The change has been taken in all the same.
        if (!(error instanceof MessageTooLongError)) return unlessDeleted(error);
        this.logger.warn('OutgoingMessages: two changes of a note are too long for one', error.message);
      }
    });
  }

  /** Names the thread of an own message. The title travels as an edit of that message. */
  editThreadTitle(conversation: Addressee, root: RelayJson, rootThreadTitle: string): Promise<RelayJson> {
    return this.inTurn(conversation.id, async () => {
      const stored = await this.db.messageTable.getStoredById(root.messageId);
      // The edit would bring a message back that was deleted, alone or with its chat.
      if (!stored || isTombstone(stored)) return root;
      if (isUploadUnfinished(stored)) throw new Error(`${root.messageId} waits for its file`);
      const record = editRecord(this.origin(conversation), { ...stored, rootThreadTitle }, stored.msg, Date.now());
      return this.storeAndPublish(this.mentionNames.setMentionUsersTargetAndSenderInfo(record), conversation);
    });
  }

  /** Deletes the messages for everyone, or none of them. On this device rows that say so take their places. */
  deleteMessages(conversation: Addressee, targets: readonly RelayJson[]): Promise<RelayJson[]> {
    return this.inTurn(conversation.id, async () => {
      const latest = await Promise.all(targets.map((target) => this.latest(target)));
      const records = latest.map((target) => tombstoneRecord(this.origin(conversation), target, Date.now()));
      const files = targets.flatMap(({ messageId }) => removalsOf(messageId, Object.values(MediaType)));
      const { rows, leaving } = await this.store(records, conversation, { files });
      this.publish(leaving);
      for (const row of rows) await this.deletion.forgetReactionsTo(row);
      return rows;
    });
  }

  /** Puts the own reaction with that emoji on the message, or takes it back when it is there. */
  toggleReaction(conversation: Addressee, message: RelayJson, emoji: string, threadRoot?: RelayJson | null): Promise<void> {
    const now = Date.now();
    return this.inTurn(conversation.id, async () => {
      const reaction: RelayJson = {
        ...newTextRecord(this.origin(conversation), emoji, await this.ordering.getMaxSequenceId(), now),
        ...(threadRoot && threadRoot.messageId !== message.messageId && this.threadService.placeIn(threadRoot)),
        contentType: MessageContentType.reaction,
        quoteJson: { ...quoteFor(message, message.senderName ?? ''), contentText: emoji },
        quoteThumbUrl: '',
        senderName: this.users.getCurrentUserInfo()?.fullName ?? '',
        mentionUsers: {},
        target: [],
      };
      await this.reactionService.storeReactionToDBAsync(reaction, conversation);
    });
  }

  /**
   * For records that the caller has built whole: stores all that one press has ordered in one step, or nothing of it. What waits for
   * its file stays; all else is published in this order. Gives the stored rows.
   */
  send(records: readonly RelayJson[], conversation: Addressee, belongings: OrderBelongings = {}): Promise<RelayJson[]> {
    return this.inTurn(conversation.id, async () => {
      const { rows, leaving } = await this.store(records, conversation, belongings);
      this.publish(leaving);
      return rows;
    });
  }

  private async newRecord(conversation: Addressee, text: string, options: TextOptions, now: number): Promise<RelayJson> {
    const { threadRoot, quoted, layout } = options;
    const record = newTextRecord(this.origin(conversation), text, await this.ordering.getMaxSequenceId(), now);
    const reply = quoted && {
      quoteJson: { ...quoteFor(quoted, this.authorOf(quoted)), threadId: threadRoot?.messageId },
      quoteThumbUrl: '',
      ...(await this.copyQuoteThumbnail(quoted, record.messageId)),
    };
    const whole = { ...record, ...reply, ...(threadRoot && this.threadService.placeIn(threadRoot)), ...(layout && { layout }) };
    return this.mentionNames.setMentionUsersTargetAndSenderInfo(whole);
  }

  private async storeAndPublish(
    record: RelayJson,
    conversation: Addressee,
    belongings: OrderBelongings = {},
  ): Promise<RelayJson> {
    const { rows, leaving } = await this.store([record], conversation, belongings);
    this.publish(leaving);
    return rows[0];
  }

  private publish(leaving: readonly Leaving[]): void {
    for (const { record, tasks } of leaving) this.messageService.publish(record, tasks);
  }

  /** The tasks are in the caller's hand. */
  private async store(records: readonly RelayJson[], conversation: Addressee, { files, draftId }: OrderBelongings = {}) {
    const leaving = records
      .filter((record) => !isUploadUnfinished(record))
      .map((record): Leaving => ({ record, tasks: this.messageService.tasksOf(record, conversation) }));
    const tasks = leaving.flatMap((each) => each.tasks);
    const messages = records.map((record) => ({
      ...parseContentAndQuoteJson(record),
      ...(isTombstone(record) && { msg: DELETION_HEADER.headerText }),
      ...(!record.orderId && !isUploadUnfinished(record) && { isOnItsWay: true }),
    }));
    const resets = leaving.flatMap(({ record }) => this.messageInfoService.resetFor(record) ?? []);
    const rows = await this.pendingTasks.save([...tasks, ...resets], () => {
      const draft = draftId ? this.drafts.writeOf(draftId) : undefined;
      return this.db.messageTable.saveTogether(messages, { tasks, resets, files, draft });
    });
    await Promise.all(rows.filter((row) => !isUploadUnfinished(row)).map((row) => this.startReceipts(row, resets)));
    return { rows, leaving };
  }

  /** A failure costs the message its ticks. */
  private async startReceipts(row: RelayJson, resets: readonly PendingStatusReset[]): Promise<void> {
    const reset = resets.find(({ payload }) => payload.messageId === row.messageId);
    try {
      if (reset) await this.messageInfoService.finishReset(reset);
      // The marks of a message are set in their order, so its copies need not wait for this one.
      if (showsTick(row) && !isTombstone(row)) void this.messageInfoService.saveOwnMessageStatus(row, MessageStatus.pending);
    } catch (error) {
      this.logger.error(`OutgoingMessages: the receipts of ${row.messageId} could not be stored`, error);
    }
    this.connector.messageStatusAlreadyUpdated.delete(row.messageId);
  }

  /** The caller's copy may be older than a change that was still on the road. */
  private async latest(message: RelayJson): Promise<RelayJson> {
    return (await this.db.messageTable.getById(message.messageId)) ?? message;
  }

  /** An edit would bring a deleted message back, and would send one whose file is not up yet without its address. */
  private async editable({ messageId }: RelayJson): Promise<RelayJson> {
    const stored = await this.db.messageTable.getStoredById(messageId);
    if (!stored || isTombstone(stored)) throw new MessageDeletedError();
    if (isUploadUnfinished(stored)) throw new Error(`${messageId} waits for its file`);
    return stored;
  }

  private noteEdit(conversation: Addressee, target: RelayJson, change: Partial<NoteContentJson>): RelayJson {
    const record = noteEditRecord(this.origin(conversation), target, Date.now());
    return this.asNote(record, withNoteChange(noteContentOf(target), change), target);
  }

  private asNote(record: RelayJson, content: NoteContentJson, madeFrom?: RelayJson): RelayJson {
    const note = { ...record, contentType: MessageContentType.note, contentJson: withChanges(content, record, madeFrom) };
    return this.mentionNames.setMentionUsersTargetAndSenderInfoFromLinkIdList(note, content.followers);
  }

  private origin(conversation: Addressee): Origin {
    return originOf(conversation, this.users.getCurrentUserId(), this.users.getCurrentUserLinkId());
  }

  private authorOf(message: RelayJson): string {
    const user = this.users.isMe(message)
      ? this.users.getCurrentUserInfo()
      : this.users.getUserFromState(message.fromLinkId || message.from);
    return user?.fullName ?? message.senderName ?? '';
  }

  /** Gives the reply its own copy of the quoted thumbnail, and the fields by which others fetch it. Goes without on failure. */
  private async copyQuoteThumbnail(quoted: RelayJson, replyId: string): Promise<Partial<RelayJson>> {
    if (!shouldExistThumbInMediaDb(quoted.contentType)) return {};
    try {
      const thumbnail = await this.db.mediaTable.getAttachmentAsBlob(appendThumbPrefix(quoted.messageId, MediaType.thumb));
      if (!thumbnail) return {};
      await this.db.mediaTable.save({ messageId: replyId }, thumbnail, MediaType.quoteThumb);
      const { attachmentAlgorithm, attachmentKey, attachmentIV, thumbUrls } = quoted;
      return { attachmentAlgorithm, attachmentKey, attachmentIV, quoteThumbUrl: thumbUrls?.[0] ?? '' };
    } catch (error) {
      this.logger.warn(`OutgoingMessages: ${replyId} goes without its quote's thumbnail`, error);
      return {};
    }
  }

  /** A quit waits until the job is done. */
  private inTurn<Result>(conversationId: string, job: () => Promise<Result>): Promise<Result> {
    return this.closingWork.hold(this.queues.run(conversationId, job));
  }
}

/** Empty ones, in which nothing stays. */
function removalsOf(messageId: string, kinds: readonly MediaType[]): RowWrite<MediaRecord>[] {
  return kinds.map((kind) => ({ id: appendThumbPrefix(messageId, kind) }));
}
