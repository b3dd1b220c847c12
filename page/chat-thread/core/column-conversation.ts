import { computed, effect, inject, Injectable, untracked } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ChatService } from '@account/directory/chat.service';
import { UserService } from '@account/directory/user.service';
import type { Conversation } from '@core/conversations/conversation';
import { LoggerService } from '@core/logging/logger.service';
import { ackChannelName, type ConversationRecord, isJson, type RelayJson } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { TeamState } from '@core/state/team-state';
import { UserState } from '@core/state/user-state';
import { sortedByName } from '@core/utils/lists';
import { DbOperationService } from '@db/db-operation.service';
import { CentrifugalService } from '@relay/connection/centrifugal.service';
import { ContactDirectory } from '@relay/directory';
import { ConversationRows } from '@relay/conversation-rows';
import { Toasts } from '@ui/overlays';
import { ChatThreadState } from './chat-thread-state';
import { MessageWindow } from './window/message-window';

/** A peer who is known already is fetched anew only after this time, in which the messages are drawn. */
const KNOWN_PEER_DELAY_MS = 100;

/** The person or group that a column shows: who is in it, and what the column learns about it. */
@Injectable()
export class ColumnConversation {
  private readonly state = inject(ChatThreadState);
  private readonly dataShareService = inject(DataShareService);
  private readonly teams = inject(TeamState);
  private readonly users = inject(UserState);
  private readonly dbOperationService = inject(DbOperationService);
  private readonly conversationRows = inject(ConversationRows);
  private readonly userService = inject(UserService);
  private readonly chatService = inject(ChatService);
  private readonly contacts = inject(ContactDirectory);
  private readonly centralServerService = inject(CentrifugalService);
  private readonly toasts = inject(Toasts);
  private readonly loggerService = inject(LoggerService);

  /** Who can be mentioned: the other members of a group, by name. */
  readonly optionList = computed(() => {
    if (!this.state.isGroup()) return [];
    const ownLinkId = this.users.getCurrentUserLinkId();
    const people = this.state
      .currentSelectedConversation()
      .membersLinkIds.filter((linkId) => linkId !== ownLinkId)
      .flatMap((linkId) => this.users.getUserFromState(linkId) ?? []);
    return sortedByName(people.filter(({ fullName }) => fullName));
  });

  private readonly countsChannel = computed(() =>
    this.state.isGroup() && !this.state.ackEnabled() && !this.state.hasLeftGroup()
      ? ackChannelName(this.state.conversationId())
      : null,
  );

  constructor() {
    effect((onCleanup) => {
      const channel = this.countsChannel();
      if (!channel) return;
      untracked(() => this.centralServerService.subscribeToChannel(channel, this));
      onCleanup(() => this.centralServerService.unSubscribeFromChannel(channel, this));
    });
    this.dataShareService.userDeleted$.pipe(takeUntilDestroyed()).subscribe(({ userId, isUserDeleted }) => {
      if (userId === this.state.conversationId()) void this.remember({ isUserDeleted });
    });
    this.dbOperationService.messageTable
      .onMessageDbChanges()
      .pipe(takeUntilDestroyed())
      .subscribe((message) => this.noteOwnMessages([message]));
    inject(MessageWindow)
      .entered$.pipe(takeUntilDestroyed())
      .subscribe((messages) => this.noteOwnMessages(messages));
    this.dbOperationService.threadTable
      .onThreadChange()
      .pipe(takeUntilDestroyed())
      .subscribe(({ conversationRefId }) => {
        const shown = this.state.shownConversation();
        if (shown?.id === conversationRefId) this.noteThreads(shown);
      });
  }

  /** Brings what is known of the conversation up to date, beside the loading of its messages. */
  async enter(): Promise<void> {
    await Promise.all([this.refreshPeer(), this.loadConversationThreadsCountFromDB()]);
  }

  isOwner(linkId: string): boolean {
    return this.state.currentSelectedConversation().groupOwner === linkId;
  }

  isAdmin(linkId: string): boolean {
    return !this.isOwner(linkId) && !!this.state.currentSelectedConversation().groupAdmins?.includes(linkId);
  }

  isGuest(linkId: string): boolean {
    const { team } = this.state.currentSelectedConversation();
    return !!team && this.teams.teamMemberMapById()[`${team.teamId}_${linkId}`]?.userRole === 'guest';
  }

  onBlock(): Promise<void> {
    return this.setBlocked(true);
  }

  onUnBlock(): Promise<void> {
    return this.setBlocked(false);
  }

  /** Whoever has written to a stranger is no longer asked whether to block them. */
  noteOwnMessages(messages: RelayJson[]): void {
    const isOwnHere = (message: RelayJson) =>
      message.conversationRefId === this.state.conversationId() && this.state.isOwn(message);
    if (this.state.isExistSelfMsg() || !messages.some(isOwnHere)) return;
    const { customData } = this.state.currentSelectedConversation();
    void this.remember({ customData: { ...(isJson(customData) && customData), isExistSelfMsg: true } });
  }

  /** Changes a conversation and its stored row. A failed write is logged. */
  async remember(change: Omit<ConversationRecord, 'id'>, conversation = this.state.currentSelectedConversation()): Promise<void> {
    conversation.initOrUpdate({ ...change, id: conversation.id });
    if (!conversation.isOnlyVisibleInContact) await this.conversationRows.save(conversation);
  }

  private async refreshPeer(): Promise<void> {
    const isCurrent = this.state.sameSwitch();
    this.state.isFetchingUserDetails.set(!this.state.isGroup() && !this.state.peer());
    if (this.state.isGroup()) return;
    if (this.state.peer()) await new Promise((resolve) => setTimeout(resolve, KNOWN_PEER_DELAY_MS));
    if (!isCurrent()) return;
    try {
      await this.userService.getUserById(this.state.conversationId(), true);
      await this.contacts.getContactsFromService();
    } finally {
      if (isCurrent()) this.state.isFetchingUserDetails.set(false);
    }
  }

  private async loadConversationThreadsCountFromDB(): Promise<void> {
    const conversation = this.state.currentSelectedConversation();
    if (conversation.isThreadExist) return;
    const count = await this.dbOperationService.threadTable.findConversationThreadCounts(conversation.id);
    if (count > 0) this.noteThreads(conversation);
  }

  /** From the first one on, the header leads to the list of threads and notes. */
  private noteThreads(conversation: Conversation): void {
    if (!conversation.isThreadExist) void this.remember({ isThreadExist: true }, conversation);
  }

  /** The back end's event about the change does the rest; only an unblocking shows at once. */
  private async setBlocked(blocked: boolean): Promise<void> {
    const id = this.state.conversationId();
    const peer = this.users.getUserFromState(id);
    try {
      const { success } = await this.chatService.setUserPreferencesV2(id, 'user', { blocked });
      if (!success) throw new Error('refused');
      if (peer && !blocked && peer === this.users.getUserFromState(id))
        this.users.setOrUpdateUserInState(id, { ...peer, blocked });
    } catch (error) {
      this.loggerService.error(`ChatThread: ${blocked ? 'block' : 'Unblock'} unsuccessful`, error);
      this.toasts.presentToast(`Could not ${blocked ? 'block' : 'unblock'} this contact`);
    }
  }
}
