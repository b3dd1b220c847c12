import { LiveAnnouncer } from '@angular/cdk/a11y';
import { inject, Injectable } from '@angular/core';
import { ChatThreadInfoList, dockedThreadColumnId } from '@core/columns';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { LoggerService } from '@core/logging/logger.service';
import { MentionNames } from '@core/messages/mention-names';
import { isThreadReply, MessageContentType, type RelayJson, type Reply, rootOfThread } from '@core/records';
import { ShellBridge } from '@core/shell/shell-bridge';
import { DataShareService } from '@core/state/data-share.service';
import { ThreadViews } from '@core/state/thread-views';
import { UserState } from '@core/state/user-state';
import { WindowState } from '@core/state/window-state';
import { isNotificationPermissionGranted } from '@core/device/notification-permission';
import { isMacPlatform } from '@core/device/platform';
import { getAppName } from '@core/device/stored-keys';
import { DbOperationService } from '@db/db-operation.service';
import { buffer, debounceTime, mergeAll, mergeMap, Subject, Subscription } from 'rxjs';
import { ConversationPreferences } from '../conversations/conversation-preferences';
import { Directory } from '../directory';
import { InboxQueue } from '../encryption/inbox-queue';
import { MessageInfoService } from '../receipts/message-info.service';
import { limitBursts } from './limit-bursts';
import { type Notice, noticeFor } from './notification-rules';
import { type EventNotice, NotificationSources } from './notification-sources';
import { notificationBody, notificationTitle } from './notification-texts';
import { OpenNotifications } from '../receipts/open-notifications';

export interface NotificationClickEvent {
  conversation: Conversation;
  /** The root of the message's thread, as the message names it: its id, title and picture. The thread's view reads the rest. */
  thread: RelayJson | null;
  /** Null for the notice of an event. */
  targetMessage: RelayJson | null;
}

const NOTIFICATION_DURATION_MS = 5000;
/** A queue of thousands would bury the screen, and each notification costs more than taking its message in. */
const MOST_IN_A_BURST = 5;
const BURST_MS = 2000;
const LONGEST_WAIT_MS = 3000;
/** What is said within it is said as one: a screen reader reads only what stands there last. */
const BREATH_MS = 300;

/**
 * Shows the system's notifications for messages and for new groups, and tells where a click on one leads. What appears in an
 * open chat is told to the screen reader instead.
 */
@Injectable({ providedIn: 'root' })
export class NotificationService {
  private readonly db = inject(DbOperationService);
  private readonly dataShareService = inject(DataShareService);
  private readonly conversations = inject(ConversationListModel);
  private readonly users = inject(UserState);
  private readonly mentionNames = inject(MentionNames);
  private readonly windowState = inject(WindowState);
  private readonly columns = inject(ChatThreadInfoList);
  private readonly threadViews = inject(ThreadViews);
  private readonly shellBridge = inject(ShellBridge);
  private readonly directory = inject(Directory);
  private readonly messageInfoService = inject(MessageInfoService);
  private readonly inboxQueue = inject(InboxQueue);
  private readonly preferences = inject(ConversationPreferences);
  private readonly sources = inject(NotificationSources);
  private readonly open = inject(OpenNotifications);
  private readonly announcer = inject(LiveAnnouncer);
  private readonly loggerService = inject(LoggerService);

  readonly notificationObserver = new Subject<NotificationClickEvent>();

  private readonly spoken$ = new Subject<string>();
  private subscriptions = new Subscription();

  init(): void {
    this.subscriptions.unsubscribe();
    if (typeof Notification === 'undefined') return;
    const drop = (message: RelayJson) => (error: unknown) =>
      this.loggerService.error('NotificationService: could not notify of', message.messageId, error);
    this.subscriptions = this.sources.notificationPayload$
      .pipe(
        mergeMap(async (message) => {
          // What has been read elsewhere since says so behind it. But whoever goes on sending silences nobody.
          const known = Promise.all([this.inboxQueue.caughtUp(), this.preferences.settled(message.conversationRefId)]);
          await Promise.race([known, new Promise((resolve) => setTimeout(resolve, LONGEST_WAIT_MS))]);
          const notice = await this.noticeFor(message).catch(drop(message));
          return notice ? [{ message, notice }] : [];
        }),
        mergeAll(),
        limitBursts(MOST_IN_A_BURST, BURST_MS, ({ message }) => message.conversationRefId),
      )
      .subscribe(({ message, notice }) => void this.tellOf(message, notice).catch(drop(message)));
    const lines$ = this.spoken$.pipe(buffer(this.spoken$.pipe(debounceTime(BREATH_MS))));
    this.subscriptions.add(lines$.subscribe((lines) => void this.announcer.announce(lines.join('\n'))));
    this.subscriptions.add(this.sources.eventNotificationPayload$.subscribe((notice) => this.showEventNotification(notice)));
  }

  /** Nothing of the account's messages stays on the screen. */
  destroy(): void {
    this.subscriptions.unsubscribe();
    this.open.closeWhere(() => true);
  }

  private async noticeFor(message: RelayJson): Promise<Notice | null> {
    const { conversationRefId, messageId } = message;
    const threadId = isThreadReply(message) ? message.threadId : undefined;
    const thread = threadId && this.windowState.isFocused() ? await this.db.threadTable.getThreadByID(threadId) : undefined;
    const conversation = this.conversations.getConversationById(conversationRefId);
    const columnKey = threadId ? dockedThreadColumnId(conversationRefId, threadId) : conversationRefId;
    // A floating thread covers all columns.
    const floating = this.threadViews.floatingRoot();
    return noticeFor({
      isOwn: this.users.isMe(message),
      isSystemMessage: message.contentType === MessageContentType.systemMessage,
      isReadByMe: this.messageInfoService.isReadByMe(messageId),
      isSilenced: !!(conversation?.muted || conversation?.archived),
      isWindowFocused: this.windowState.isFocused(),
      isThreadMuted: !!thread?.muted,
      isModalOpen: this.windowState.isAnyModalOpen(),
      isOnScreen: floating ? floating.messageId === threadId : this.columns.shouldShowNotification(threadId ?? conversationRefId),
      isColumnDisabled: !floating && this.columns.getColumnDisabledStatus(columnKey),
    });
  }

  private async tellOf(message: RelayJson, notice: Notice): Promise<void> {
    if (notice === 'shown' && !isNotificationPermissionGranted()) {
      this.loggerService.info('NotificationService: notification-permission', await Notification.requestPermission());
    }
    const sender = await this.directory.getUserDetails(message.fromLinkId ?? message.from);
    // It may have been deleted or read while it was held back.
    const stored = await this.db.messageTable.getById(message.messageId);
    if (!stored || (notice === 'shown' && this.messageInfoService.isReadByMe(message.messageId))) return;
    const names = {
      sender: sender?.fullName || message.senderName || 'Unknown Contact',
      group: this.conversations.getConversationById(message.groupId)?.name ?? '',
    };
    const body = notificationBody(message, names, (text) => this.mentionNames.getFilteredChatMsgForNotification(text, message));
    const title = notificationTitle(message, names);
    if (notice === 'spoken') this.spoken$.next(`${title}: ${body}`);
    else this.open.add(message, this.show(title, body, message.conversationRefId, message));
  }

  private showEventNotification({ title, notificationMessage, conversationRefId }: EventNotice): void {
    this.show(title, notificationMessage, conversationRefId, null);
  }

  /** macOS draws the program's icon itself, and keeps notifications in a list of its own. */
  private show(title: string, body: string, conversationId: string, message: RelayJson | null): Notification {
    const isMac = isMacPlatform();
    const logo = getAppName() === 'velmora-agent' ? 'assets/appIcon_agent.png' : 'assets/appIcon.png';
    const options = isMac ? { body } : { body, image: logo, icon: logo };
    const notification = new Notification(title, options);
    notification.onclick = () => {
      notification.close();
      this.follow(conversationId, message);
    };
    if (!isMac) setTimeout(() => notification.close(), NOTIFICATION_DURATION_MS);
    return notification;
  }

  /** At once: the very next key is meant for where it leads. */
  private follow(conversationId: string, targetMessage: RelayJson | null): void {
    this.shellBridge.bridge.send('notification-click', { clicked: true });
    const conversation = this.conversations.getConversationById(conversationId);
    if (conversation) {
      const thread = targetMessage && isThreadReply(targetMessage) ? rootNamedBy(targetMessage) : null;
      this.notificationObserver.next({ conversation, thread, targetMessage });
    }
    this.dataShareService.forceScrollToBottom.next(conversationId);
  }
}

function rootNamedBy({ threadId: id, threadTitle, threadAvatar, conversationRefId }: Reply): RelayJson {
  return rootOfThread({ id, threadTitle, threadAvatar, conversationRefId });
}
