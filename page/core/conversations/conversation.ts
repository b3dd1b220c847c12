import type { Subject } from 'rxjs';
import {
  ContactType,
  contentOf,
  type ConversationLastMessage,
  type ConversationRecord,
  type ConversationRow,
  generateConversationSortingId,
  isThreadReply,
  isTombstone,
  MessageContentType,
  orderIdBehind,
  type Preferences,
  quoteOf,
  resolveMessageTimestamp,
  RESTRICTED_PRESET,
  standsAfter,
  tryParse,
} from '../records';
import type { UserState } from '../state/user-state';
import { isToday, isYesterday } from '../utils/dates';
import { ConversationBase, type ConversationFields, COPIED_FIELDS, PREFERENCE_FLAGS } from './conversation-base';
import { ConversationListChangeEvent as Change, type ConversationListEvent } from './conversation-list-event';
import { generateConversationLastMessage } from './conversation-preview';
import { worldIdOf } from './conversation-records';

/** What a conversation needs of the page around it. */
export interface ModelContext {
  readonly subject: Subject<ConversationListEvent>;
  readonly users: UserState;
  /** Called after a field took a different value. */
  readonly changed: (conversation: Conversation) => void;
}

// prettier-ignore
const SNAPSHOT_FIELDS = [
  'messageId', 'conversationRefId', 'groupId', 'from', 'fromLinkId', 'sequenceId', 'createAt', 'modifyAt', 'contentType',
  'orderId', 'msg', 'type', 'messageStatus', 'headerText', 'mentionUsers', 'target', 'threadId',
  'rootThreadTitle', 'root_thread_title', 'attachmentAlgorithm', 'attachmentKey', 'attachmentIV',
  'contentUrls', 'contentRemoteFileIds', 'thumbUrls', 'thumbRemoteFileIds',
] as const satisfies (keyof ConversationLastMessage)[];

/** A group or a one-to-one chat. There is one object for each, made by the list model and updated in place. */
export class Conversation extends ConversationBase {
  readonly id: string;

  constructor(
    record: ConversationRecord,
    private readonly context: ModelContext,
  ) {
    super();
    if (!record.id) throw new Error('conversation id is required!');
    this.id = record.id;
    this.initOrUpdate(record);
  }

  get contactType(): ContactType {
    return this.type === 'group' ? ContactType.group : ContactType.oneToOne;
  }

  /** Of the members that are known in memory. */
  get membersLinkIds(): string[] {
    return this.context.users.idListToLinkIdlist(this.members);
  }

  get preferences(): Required<Preferences> {
    return Object.fromEntries(PREFERENCE_FLAGS.map((flag) => [flag, !!this[flag]])) as Required<Preferences>;
  }

  get lastMessageId(): string | undefined {
    return this.lastMessageObj?.messageId;
  }

  get threadLastMessageId(): string | undefined {
    return this.threadLastMessageObj?.messageId;
  }

  /** An HTML fragment, made at each read, so that it names people who became known after the message. */
  get lastMessage(): string {
    return this.preview(this.lastMessageObj);
  }

  get threadLastMessage(): string {
    return this.preview(this.threadLastMessageObj);
  }

  get sortingId(): string {
    return generateConversationSortingId(this);
  }

  get isToday(): boolean {
    return isToday(this.lastMsgUpdateTime);
  }

  get isYesterday(): boolean {
    return isYesterday(this.lastMsgUpdateTime);
  }

  /** Nothing can be written or changed here any more: the user has left or blocked it, or the other account is gone. */
  get isCutOff(): boolean {
    if (this.type === 'group') return !!this.hasLeftGroup;
    return !!this.isUserDeleted || !!this.context.users.getUserFromState(this.id)?.blocked;
  }

  /** Takes every field that the record gives and keeps the others. */
  initOrUpdate(record: ConversationRecord): this {
    if (!this.lastMessageId) this.noteActivity(record.modifiedAt ?? 0);
    this.updateLastMessageObj(record.lastMessageObj);
    if (record.threadLastMessageObj) this.offerThreadReply(record.threadLastMessageObj);

    const fields = givenFields(record, COPIED_FIELDS);
    if (fields.customData !== undefined) {
      fields.customData = tryParse(fields.customData).value;
      fields.worldId ??= worldIdOf(fields.customData);
    }
    const { members, administrators } = this;
    const isOpenUntilNow = (members.length > 0 || !!this.formerMembers?.length) && this.access_preset !== RESTRICTED_PRESET;
    Object.assign(this, fields, givenFields(record.preferences ?? {}, PREFERENCE_FLAGS));
    this.keepFormerRights(members, administrators);
    if (isOpenUntilNow && this.access_preset === RESTRICTED_PRESET) this.wasOpen = true;
    this.followMembership();
    return this;
  }

  /** Offers a message as the last one; tells whether it was taken. A reply in a thread only moves the conversation up. */
  updateLastMessageObj(message: ConversationLastMessage | undefined, force = false): boolean {
    if (!message) return false;
    this.lastMessageObj = quotingAnew(message, this.lastMessageObj);
    this.threadLastMessageObj = quotingAnew(message, this.threadLastMessageObj);
    if (!force && isThreadReply(message)) {
      this.offerThreadReply(message);
      return false;
    }
    if (!force && !this.supersedesLastMessage(message)) return false;
    const last = this.lastMessageObj;
    const orderId = message.orderId ?? (message.messageId === last?.messageId ? last?.orderId : orderIdBehind(message, last));
    this.lastMessageObj = snapshotOf({ ...message, orderId }, last);
    this.noteActivity(resolveMessageTimestamp(message));
    if (message.messageId) this.publish(Change.LastMessageUpdated);
    return true;
  }

  /** Flags that are left out keep their values. */
  updateUserPreference(preferences: Preferences | undefined): this {
    return Object.assign(this, givenFields(preferences ?? {}, PREFERENCE_FLAGS));
  }

  updateUnreadCount(count: number): this {
    this.unreadCount = count;
    return this;
  }

  isOneToOne(): boolean {
    return this.type === 'oneToOne';
  }

  isMemberOfGroup(userId: string): boolean {
    return this.members.includes(userId);
  }

  /** As an event told. Who has left again by now may still have written in between. */
  addGroupMembers(linkIds: readonly string[]): void {
    this.changeMembers([...new Set([...this.members, ...linkIds])]);
  }

  /** Removes every registration of the person, as an event told. */
  removeGroupMembers(linkId: string): void {
    const { users } = this.context;
    const isMe = linkId === users.getCurrentUserLinkId();
    this.formerMembers = isMe ? [] : without(this.formerMembers, linkId);
    this.formerAdmins = isMe ? [] : without(this.formerAdmins, linkId);
    const leaving = new Set([linkId, ...users.getLinkedUserIds(linkId)]);
    if (isMe) leaving.add(users.getCurrentUserId());
    this.changeMembers(this.members.filter((userId) => !leaving.has(userId)));
  }

  addMemberToBannedList(linkId: string): void {
    this.banned = [...new Set(this.banned).add(linkId)];
  }

  removeMemberFromBannedList(linkId: string): void {
    this.banned = without(this.banned, linkId);
  }

  addAdmin(linkId: string): void {
    this.groupAdmins = [...new Set(this.groupAdmins).add(linkId)];
  }

  removeAdmin(linkId: string): void {
    this.groupAdmins = without(this.groupAdmins, linkId);
    this.formerAdmins = without(this.formerAdmins, linkId);
  }

  updateOwner(linkId: string): void {
    this.groupOwner = linkId;
  }

  /** The plain row for the store, from which the conversation can be made again. */
  mapToDbInterface(): ConversationRow {
    return {
      id: this.id,
      ...givenFields(this, COPIED_FIELDS),
      fullName: this.storedFullName,
      ...this.preferences,
      preferences: this.preferences,
      contactType: this.contactType,
      membersLinkIds: this.membersLinkIds,
      hasLeftGroup: this.hasLeftGroup,
      sortingId: this.sortingId,
      lastMessageObj: this.lastMessageObj,
      lastMessageId: this.lastMessageId,
      lastMessage: this.lastMessage,
      lastMsgUpdateTime: this.lastMsgUpdateTime,
      threadLastMessageObj: this.threadLastMessageObj,
      threadLastMessageId: this.threadLastMessageId,
      threadLastMessage: this.threadLastMessage,
      threadLastMsgUpdateTime: this.threadLastMsgUpdateTime,
    };
  }

  protected override changed(field: keyof ConversationFields): void {
    this.context.changed(this);
    switch (field) {
      case 'lastMsgUpdateTime':
      case 'modifiedAt':
      case 'pinned':
        return this.publish(Change.ApplySort);
      case 'archived':
        return this.publish(Change.Archived);
      case 'isOnlyVisibleInContact':
        return this.publish(Change.AddedContactIntoConversation);
      case 'muted':
      case 'unreadCount':
        return this.publish(Change.BadgeCount);
      case 'hasLeftGroup':
        return this.publish(Change.LeftGroup);
      case 'members':
        return this.followMembership();
    }
  }

  private get administrators(): string[] {
    return [this.groupOwner, this.groupAdmin, ...(this.groupAdmins ?? [])].filter((id) => !!id) as string[];
  }

  /** As an event told, which may be older than the list. Only a whole new one puts that right, not the changes since a version. */
  private changeMembers(members: string[]): void {
    this.members = members;
    this.memberVersion = undefined;
  }

  /** The back end's lists run ahead of the relay, where the last words of those who have gone may still wait. */
  private keepFormerRights(members: string[], administrators: string[]): void {
    const personOf = (userId: string) => this.context.users.getUserFromState(userId)?.linkId ?? userId;
    const gone = missingFrom(this.members, members);
    if (gone.length > 0) {
      const people = missingFrom(this.members.map(personOf), gone.map(personOf));
      this.formerMembers = [...new Set([...(this.formerMembers ?? []), ...people])];
    }
    const demoted = missingFrom(this.administrators, administrators);
    if (demoted.length > 0) this.formerAdmins = [...new Set([...(this.formerAdmins ?? []), ...demoted])];
  }

  private followMembership(): void {
    if (this.type === 'group') this.hasLeftGroup = !this.isMemberOfGroup(this.context.users.getCurrentUserId());
  }

  private supersedesLastMessage(message: ConversationLastMessage): boolean {
    const last = this.lastMessageObj;
    if (!last?.messageId) return true;
    if (!message.messageId) return false;
    if (message.contentType === MessageContentType.reaction && isTombstone(message)) return false;
    if (message.messageId === last.messageId) return (message.modifyAt ?? 0) >= (last.modifyAt ?? 0);
    return standsAfter(message, last);
  }

  private offerThreadReply(reply: ConversationLastMessage): void {
    if (!reply.messageId) return;
    const time = resolveMessageTimestamp(reply);
    this.noteActivity(time);
    this.isThreadExist = true;
    if (time >= this.threadLastMsgUpdateTime) {
      this.threadLastMessageObj = snapshotOf(reply, this.threadLastMessageObj);
      this.threadLastMsgUpdateTime = time;
    }
    this.publish(Change.LastMessageUpdated);
  }

  private noteActivity(time: number): void {
    if (time > this.lastMsgUpdateTime) this.lastMsgUpdateTime = time;
  }

  private preview(snapshot: ConversationLastMessage | undefined): string {
    return snapshot ? generateConversationLastMessage(snapshot, this.context.users) : '';
  }

  private publish(type: Change): void {
    this.context.subject.next({ type, data: this });
  }
}

/** A later record of the same message keeps what it leaves out; a deleted one shows its header as text. */
function snapshotOf(message: ConversationLastMessage, previous: ConversationLastMessage | undefined): ConversationLastMessage {
  const snapshot: ConversationLastMessage = {
    ...(previous?.messageId === message.messageId && previous),
    ...givenFields(message, SNAPSHOT_FIELDS),
    contentJson: message.contentJson ? contentOf(message) : '',
    quoteJson: message.quoteJson ? quoteOf(message) : '',
  };
  if (isTombstone(snapshot)) snapshot.msg = snapshot.headerText;
  return snapshot;
}

/** The preview of a reaction repeats what it is about, and that may have been edited since. */
function quotingAnew(message: ConversationLastMessage, preview: ConversationLastMessage | undefined) {
  const quote = quoteOf(preview ?? {});
  if (preview?.contentType !== MessageContentType.reaction || quote.sourceMessageId !== message.messageId) return preview;
  const { contentType: sourceContentType, msg, mentionUsers } = message;
  const { title, name: sourceContentName } = contentOf(message);
  const sourceMessageText = sourceContentType === MessageContentType.note ? title : msg;
  return { ...preview, quoteJson: { ...quote, sourceContentType, sourceContentName, sourceMessageText, mentionUsers } };
}

function without(ids: string[] | undefined, id: string): string[] | undefined {
  return ids?.filter((other) => other !== id);
}

function missingFrom(ids: string[], earlier: string[]): string[] {
  if (ids === earlier) return [];
  const present = new Set(ids);
  return earlier.filter((id) => !present.has(id));
}

function givenFields<Source, Key extends keyof Source>(source: Source, keys: readonly Key[]): Partial<Pick<Source, Key>> {
  const given: Partial<Pick<Source, Key>> = {};
  for (const key of keys) if (source[key] !== undefined && source[key] !== null) given[key] = source[key];
  return given;
}
