import { inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { LoggerService } from '@core/logging/logger.service';
import { quoteOf, QuoteType, type RelayJson } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { UserState } from '@core/state/user-state';
import { InboxQueue } from '@relay/encryption/inbox-queue';
import { filter, Subject } from 'rxjs';
import { ChatThreadState } from '../chat-thread-state';
import { ReadReceipts } from '../receipts/read-receipts';
import { ColumnScroll } from '../window/column-scroll';
import { MessageWindow } from '../window/message-window';
import { sortKeyOf } from '../window/stored-order';
import { LatestMessages } from './latest-messages';
import { MessagePaging } from './message-paging';

interface Change {
  message: RelayJson;
  /** Written while nobody could watch it come. */
  isLate: boolean;
}

/** The first message that came late or unwatched while the column stood at its end, and the one that was last until then. */
interface Missed {
  messageId: string;
  lastSeenId: string;
}

/**
 * Brings every stored change into the window, in the store's order: own sends, arrivals, edits. Changes wait while a
 * page is under way, since the page may have been read before them.
 */
@Injectable()
export class ChangeQueue {
  private readonly state = inject(ChatThreadState);
  private readonly window = inject(MessageWindow);
  private readonly scroll = inject(ColumnScroll);
  private readonly paging = inject(MessagePaging);
  private readonly latest = inject(LatestMessages);
  private readonly receipts = inject(ReadReceipts);
  private readonly inboxQueue = inject(InboxQueue);
  private readonly users = inject(UserState);
  private readonly loggerService = inject(LoggerService);

  private messageQueue: Change[] = [];
  private isHeld = true;
  private isWorking = false;
  private openedAt = 0;
  private readonly sentIds = new Set<string>();
  private missed?: Missed;

  /** What came late is all there, also what was read elsewhere meanwhile, and somebody watches. */
  readonly caughtUp$ = new Subject<void>();

  constructor() {
    inject(DbOperationService)
      .messageTable.onMessageDbChanges()
      .pipe(
        filter((message) => this.window.belongsHere(message) || this.window.standsAside(message)),
        takeUntilDestroyed(),
      )
      .subscribe((message) => {
        // Whatever is written on this device is written by the person who watches.
        const isLate = this.inboxQueue.isCatchingUp$.value && message.from !== this.users.getCurrentUserId();
        this.messageQueue.push({ message, isLate });
        void this.work();
      });
    this.inboxQueue.isCatchingUp$.pipe(takeUntilDestroyed()).subscribe(() => void this.work());
    this.window.removed$.pipe(takeUntilDestroyed()).subscribe((removedId) => {
      this.messageQueue = this.messageQueue.filter(({ message }) => message.messageId !== removedId);
    });
  }

  /** Forgets what is waiting, and collects from now on until `start`. */
  hold(): void {
    this.isHeld = true;
    this.messageQueue = [];
    this.openedAt = Date.now();
    this.sentIds.clear();
    this.missed = undefined;
  }

  start(): void {
    this.isHeld = false;
    // Where the column opens while messages are caught up with may turn out to have been read elsewhere.
    const firstId = this.state.unreadMessageDividerId();
    if (firstId && this.inboxQueue.isCatchingUp$.value) this.missed = { messageId: firstId, lastSeenId: firstId };
    void this.work();
  }

  /** Where whoever comes back to the end of the column reads on; null when nothing came, or they have scrolled away since. */
  takeMissed(): Missed | null {
    const { missed } = this;
    this.missed = undefined;
    const isStillThere = this.scroll.rowsInView().some(({ messageId }) => messageId === missed?.lastSeenId);
    return missed && isStillThere ? missed : null;
  }

  private async work(): Promise<void> {
    if (this.isWorking) return;
    this.isWorking = true;
    while (!this.isHeld && this.messageQueue.length > 0) {
      if (this.paging.loading()) await this.paging.idle();
      else this.takeNext();
    }
    this.isWorking = false;
    const isCaughtUp = !this.inboxQueue.isCatchingUp$.value && this.state.isWatched();
    if (this.missed && isCaughtUp && !this.showsWordsOnTheirWay()) this.caughtUp$.next();
  }

  /** Whoever has just written stays with their words, which go to the end once the relay has taken them. */
  private showsWordsOnTheirWay(): boolean {
    return this.scroll.rowsInView().some(({ isOnItsWay }) => isOnItsWay);
  }

  private takeNext(): void {
    const [change] = this.messageQueue.splice(0, 1);
    try {
      this.processMessagePayloadFromQueue(change);
    } catch (error) {
      this.loggerService.error(`ChatThread: change of message ${change.message.messageId} failed`, error);
    }
  }

  private processMessagePayloadFromQueue({ message, isLate }: Change): void {
    const isOwnSend = this.takeAsOwnSend(message);
    const loaded = this.window.findLoadedMessageById(message.messageId);
    const isLoaded = !!loaded;
    // What comes in a heap would pass unread.
    const isFollowing = !isLoaded && !isLate && this.follows(isOwnSend);
    // Whoever has written stays there, also when they have asked for an older message before.
    if (isOwnSend && isFollowing) this.scroll.claimPlace();
    if (this.window.standsAside(message)) return this.takeAside(message, isFollowing);
    const place = this.window.placeOf(message);
    if (isLate) this.receipts.waitForOthers();
    if (isLoaded) {
      const isFollowed = this.goesOnInView(loaded, message);
      if (place === 'inside') this.window.checkStateAndPushMessagesIntoChats(message);
      else if (this.window.isCutOff(message)) this.paging.beginBehind(message);
      else this.window.drop(message.messageId);
      if (isFollowed) this.follow(message);
      return;
    }
    if (place === 'inside') {
      const newest = this.window.newest();
      if (newest && sortKeyOf(message) < sortKeyOf(newest)) {
        this.window.checkStateAndPushMessagesIntoChats(message);
      } else {
        if (newest && !isFollowing && this.standsAtEnd())
          this.missed ??= { messageId: message.messageId, lastSeenId: newest.messageId };
        this.paging.append(message, { isFollowing });
      }
    }
    if (isFollowing && place !== 'before') this.follow(message);
  }

  /** A new attachment that shows among the replies is followed like one of them. */
  private takeAside(message: RelayJson, isFollowing: boolean): void {
    this.window.takeAside([message]);
    if (isFollowing && !isRevision(message) && this.state.showThreadAttachmentsInReplies()) this.follow(message);
  }

  private follow(message: RelayJson): void {
    this.missed = undefined;
    this.receipts.countAsSeen(message);
    void this.latest.scrollToLastChatMessage();
  }

  /** True once for each message that the user sends. Its later changes, such as the end of its upload, must not move the reader. */
  private takeAsOwnSend(message: RelayJson): boolean {
    const isSend = this.state.isOwn(message) && message.createAt >= this.openedAt && !this.sentIds.has(message.messageId);
    if (isSend) this.sentIds.add(message.messageId);
    return isSend && !isRevision(message);
  }

  /** Whether the column goes down to a new message. One that is disabled keeps a place further up, even for an own message. */
  private follows(isOwnSend: boolean): boolean {
    if (isOwnSend && !this.state.isCurrentColumnDisabled()) return true;
    return (isOwnSend || this.state.isWatched()) && this.standsAtEnd();
  }

  /** Whether an own message leaves the place where it is seen, for one behind what came before the relay had taken it. */
  private goesOnInView(loaded: RelayJson, message: RelayJson): boolean {
    if (!loaded.isOnItsWay || sortKeyOf(loaded) === sortKeyOf(message) || !this.state.isWatched()) return false;
    return this.standsAtEnd() || (!!this.missed && this.scroll.isInView(message.messageId));
  }

  private standsAtEnd(): boolean {
    return this.state.newestMessageLoaded() && this.scroll.detectBottom();
  }
}

function isRevision(message: RelayJson): boolean {
  const { quoteType } = quoteOf(message);
  return quoteType === QuoteType.edited || quoteType === QuoteType.deleted;
}
