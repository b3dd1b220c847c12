import { WindowEvents } from '@account/host/window-events.service';
import { computed, inject, Injectable, signal } from '@angular/core';
import { toObservable } from '@angular/core/rxjs-interop';
import { ChatThreadInfoList, dockedThreadColumnId } from '@core/columns';
import type { Conversation } from '@core/conversations/conversation';
import { environment } from '@core/environment';
import { canPostInGroup, MessageContentType, type RelayJson } from '@core/records';
import { ThreadViews } from '@core/state/thread-views';
import { UserState } from '@core/state/user-state';
import { isBrowserWindowInFocus } from '@core/device/stored-keys';
import { Overlays } from '@ui/overlays';
import { filter, merge } from 'rxjs';
import type { ColumnFacts } from './actions/action-rules';
import { ChatType } from './column-ids';

/** Where a thread is shown: in a floating window, docked among the columns, or beside a picture. */
export type ThreadShell = 'float' | 'column' | 'modal';

/** What the features of one column share. Each field stands under the class that writes it; what can be derived is. */
@Injectable()
export class ChatThreadState {
  private readonly users = inject(UserState);
  private readonly columns = inject(ChatThreadInfoList);
  private readonly threadViews = inject(ThreadViews);
  private readonly overlays = inject(Overlays);
  /** The viewer, for a thread that was made within it. */
  private readonly dialogAtCreation = this.overlays.getTop('modal');

  // Written by the front.
  readonly threadShell = signal<ThreadShell | null>(null);
  readonly threadColumnIsInVisible = signal(false);

  // Written by `ColumnLifecycle`.
  readonly chatType = signal('');
  readonly shownConversation = signal<Conversation | null>(null);
  /** `MessageWindow` keeps its content up to date, and `ThreadNavigation` notes its deletion. */
  readonly currentThreadRootMessage = signal<RelayJson | null>(null);
  readonly switchToken = signal(0);

  // Written by `ColumnConversation`.
  readonly isFetchingUserDetails = signal(false);

  // Written by `UnreadDivider`.
  readonly unreadMessageDividerId = signal<string | null>(null);
  /** Of the main line, or of the thread. */
  readonly unreadCount = signal(0);
  readonly unreadCountInThreads = signal(0);
  readonly hideThreadsUnreadCountFromUI = signal(false);

  // Written by `MessagePaging`.
  readonly newestMessageLoaded = signal(false);
  readonly isOldestMsgLoadedFromDb = signal(false);
  /** The first page is on screen, at the place where the column lands. */
  readonly initialMsgLoadCompleted = signal(false);

  // Written by `LatestMessages`.
  /** Where the button for new or latest messages leads, while there is one. */
  readonly scrollToBottomButton = signal<'up' | 'down' | null>(null);

  // Written by `ThreadReplies`.
  readonly showThreadAttachmentsInReplies = signal(false);

  // Written by `ThreadLayout`.
  readonly shouldApplyPinnedThreadLayout = signal(false);

  // Written by `DragSelection`.
  /** The ticked messages by id, in the order of their ticking. */
  readonly dragForwardMultiSelect = signal<ReadonlyMap<string, RelayJson>>(new Map());
  readonly dragForwardMultiSelectActive = computed(() => this.dragForwardMultiSelect().size > 0);

  /** Set before the column's views and effects first run. Only a feature's constructor comes too early for it. */
  readonly currentSelectedConversation = computed(() => {
    const conversation = this.shownConversation();
    if (!conversation) throw new Error('The column shows no conversation yet');
    return conversation;
  });
  readonly conversationId = computed(() => this.shownConversation()?.id ?? '');
  readonly isConversationColumn = computed(() => this.chatType().startsWith(ChatType.conversation));
  readonly getCurrentThreadRootId = computed(() => this.currentThreadRootMessage()?.messageId ?? null);
  readonly isThreadContextActive = computed(() => this.chatType().startsWith(ChatType.thread) && !!this.getCurrentThreadRootId());
  /** The thread's root is a note or a task. */
  readonly isHeroNoteVariant = computed(() => this.currentThreadRootMessage()?.contentType === MessageContentType.note);
  /** The key under which the column's messages, unread marks and draft are kept. */
  readonly getThreadId = computed(() =>
    this.isConversationColumn() ? this.conversationId() || null : this.getCurrentThreadRootId(),
  );
  /** False for a thread that floats over the columns or stands beside a picture: the column manager doesn't know it. */
  readonly isAmongColumns = computed(() => (this.threadShell() ?? 'column') === 'column');
  /** The column's id in the column manager. */
  readonly getColumnFocusId = computed(() =>
    this.isThreadContextActive() && this.threadShell() === 'column'
      ? dockedThreadColumnId(this.conversationId(), this.getCurrentThreadRootId()!)
      : this.conversationId(),
  );
  /** Under its veil, or out of sight behind a side panel: it neither reads nor takes keys. */
  readonly isCurrentColumnDisabled = computed(() => {
    if (!this.isAmongColumns()) return false;
    if (this.threadViews.floatingRoot()) return true;
    const column = this.columns.getColumn(this.getColumnFocusId());
    return !!column && (column.isDisabled || (this.isConversationColumn() && !!column.conversationInfo?.isHidden));
  });
  /** A dialog or the media viewer lies over it. */
  readonly isCovered = computed(() => {
    const top = this.overlays.getTop('modal');
    return !!top && !(this.threadShell() === 'modal' && top === this.dialogAtCreation);
  });
  readonly isOpenToView = computed(() => !this.isCurrentColumnDisabled() && !this.isCovered());
  /** The person may have come back to this column: see `isWatched`. */
  readonly returned$ = merge(inject(WindowEvents).isAppForegroundFromBackground, toObservable(this.isOpenToView)).pipe(
    filter(() => this.isWatched()),
  );

  readonly isGroup = computed(() => this.shownConversation()?.type === 'group');
  /** The conversation with oneself. */
  readonly isSelfChat = computed(() => this.conversationId() === this.users.getCurrentUserLinkId());
  readonly peer = computed(() => (this.isGroup() ? undefined : this.users.getUserFromState(this.conversationId())));
  readonly isBlocked = computed(() => !!this.peer()?.blocked);
  readonly isUserAlreadyDeleted = computed(() => !this.isGroup() && !!this.shownConversation()?.isUserDeleted);
  readonly hasInContact = computed(() => this.peer()?.hasInContact === 1);
  readonly contactPhoneNo = computed(() => this.shownConversation()?.phone || this.peer()?.phone || null);
  readonly hasLeftGroup = computed(() => !!this.shownConversation()?.hasLeftGroup);
  /** Only owner and admins may write here, and the user is neither. Threads stay open to all. */
  readonly isRestrictedGroup = computed(() => {
    const mayPost = canPostInGroup(this.shownConversation() ?? {}, this.users.getCurrentUserLinkId());
    return !mayPost && this.isConversationColumn();
  });
  /** The user has written in this conversation. */
  readonly isExistSelfMsg = computed(
    () => !!(this.shownConversation()?.customData as { isExistSelfMsg?: boolean } | undefined)?.isExistSelfMsg,
  );
  /** False: receipts come as counts from the back end, not from each member. */
  readonly ackEnabled = computed(() => this.shownConversation()?.ackEnabled !== false);
  /** Written by the note at the top of a thread, whose format bar floats where the latest-messages button does. */
  readonly isNoteDescriptionFocused = signal(false);
  /** Held messages are shown only as far as they are unbroken, while the phone may still close the gap. A thread has no gaps. */
  readonly stopsAtGaps = computed(() => {
    const { oldestMsgSyncCompleted, olderMessageNotFound } = this.shownConversation() ?? {};
    return this.isConversationColumn() && !oldestMsgSyncCompleted && !olderMessageNotFound;
  });
  readonly facts = computed<ColumnFacts>(() => ({
    isGroup: this.isGroup(),
    isCutOff: !!this.shownConversation()?.isCutOff,
    isRestrictedGroup: this.isRestrictedGroup(),
    hasMessageInfo: this.ackEnabled() && environment.featureFlags.messageInfoModal,
    hasNoteEntry: !environment.featureFlags.hideNoteEntry,
  }));

  /** Ask before an await; the result tells afterwards whether the column still shows the same. */
  sameSwitch(): () => boolean {
    const token = this.switchToken();
    return () => token === this.switchToken();
  }

  /** The person can be taken to be looking: this is the enabled column, uncovered, in a window that has the focus. */
  isWatched(): boolean {
    return this.isOpenToView() && isBrowserWindowInFocus();
  }

  /** Written on any device of the account. */
  isOwn(message: RelayJson): boolean {
    return this.users.isMe(message);
  }

  isCurrentThreadRootMessage(messageId: string): boolean {
    return messageId === this.getCurrentThreadRootId();
  }
}
