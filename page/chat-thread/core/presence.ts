import { computed, DestroyRef, effect, inject, Injectable, signal, untracked } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { UserService } from '@account/directory/user.service';
import {
  MessagePayloadType,
  NonPersistentTopic,
  parseMqttTopic,
  type PresencePayload,
  type TypingPayload,
  type User,
} from '@core/records';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { ConnectionState } from '@relay/connection/connection-state';
import { MqttConnectorService } from '@relay/connection/mqtt-connector.service';
import { PayloadProcessorService } from '@relay/dispatch/payload-processor.service';
import { filter } from 'rxjs';
import { ChatThreadState } from './chat-thread-state';
import { MessageWindow } from './window/message-window';

/** A device says that it is there every 30 s. */
const STATUS_TTL_MS = 35_000;
const TYPING_LAPSE_MS = 1500;

/** Whether the other side is online, and who is typing. Nothing of it is stored. */
@Injectable()
export class Presence {
  private readonly state = inject(ChatThreadState);
  private readonly users = inject(UserState);
  private readonly userService = inject(UserService);
  private readonly mqttConnectorService = inject(MqttConnectorService);

  readonly isOnline = signal(false);
  /** Epoch milliseconds. */
  readonly lastSeen = signal<number | null>(null);
  private readonly writer = signal<Pick<User, 'linkId' | 'fullName'> | null>(null);
  /** Empty while nobody types. */
  readonly typingName = computed(() => this.writer()?.fullName ?? '');

  /** Devices of which the relay has told what it last heard. That may be old; whatever follows has just been said. */
  private readonly heardOf = new Set<string>();
  private statusTimer?: ReturnType<typeof setTimeout>;
  private typingTimer?: ReturnType<typeof setTimeout>;

  private readonly isFollowed = computed(() =>
    this.state.isGroup() ? !this.state.hasLeftGroup() : !this.state.isUserAlreadyDeleted() && !this.state.isSelfChat(),
  );
  private readonly peerDevices = computed(() => this.users.getLinkedUserIds(this.state.conversationId()).join());

  constructor() {
    const { statusPayload$, typingPayload$ } = inject(PayloadProcessorService);
    statusPayload$.pipe(takeUntilDestroyed()).subscribe((payload) => void this.handleUserOnlineStatus(payload));
    typingPayload$.pipe(takeUntilDestroyed()).subscribe((payload) => void this.handleTyping(payload));
    inject(ConnectionState)
      .mqttConnectionStatus$.pipe(takeUntilDestroyed())
      .subscribe(() => this.heardOf.clear());
    const window = inject(MessageWindow);
    inject(DbOperationService)
      .messageTable.onMessageDbChanges()
      .pipe(
        filter((message) => message.fromLinkId === this.writer()?.linkId && window.belongsHere(message)),
        takeUntilDestroyed(),
      )
      .subscribe(() => this.writer.set(null));
    effect((onCleanup) => {
      const [id, isGroup] = [this.state.conversationId(), this.state.isGroup()];
      if (!this.isFollowed()) return;
      if (isGroup) untracked(() => this.mqttConnectorService.subscribeToGroupTypingTopic(id, this));
      onCleanup(() => this.release(id, isGroup));
    });
    // Each device of the peer has its own topic, and they become known one by one.
    effect(() => {
      const id = this.state.conversationId();
      if (!this.isFollowed() || this.state.isGroup() || !this.peerDevices()) return;
      untracked(() => this.mqttConnectorService.subscribeToOneToOneUserThreadTopics(id, this));
    });
    inject(DestroyRef).onDestroy(() => this.reset());
  }

  reset(): void {
    clearTimeout(this.statusTimer);
    clearTimeout(this.typingTimer);
    this.heardOf.clear();
    this.isOnline.set(false);
    this.lastSeen.set(null);
    this.writer.set(null);
  }

  /** Tells the group, or each device of the peer, that the user is typing in this column. */
  publishTypingStatus(): void {
    const [id, isGroup] = [this.state.conversationId(), this.state.isGroup()];
    const notice: TypingPayload = {
      messageId: crypto.randomUUID(),
      groupId: isGroup ? id : '',
      encryptionMode: 'plain',
      messageThreadId: this.state.getCurrentThreadRootId(),
      type: MessagePayloadType.typing,
      from: this.users.getCurrentUserId(),
      fromLinkId: this.users.getCurrentUserLinkId(),
    };
    for (const receiver of isGroup ? [id] : this.users.getLinkedUserIds(id)) {
      this.mqttConnectorService.publishToNonPersistentClient(parseMqttTopic(NonPersistentTopic.typing, receiver), notice);
    }
  }

  private release(conversationId: string, isGroup: boolean): void {
    if (isGroup) this.mqttConnectorService.unSubscribeToGroupTypingTopic(conversationId, this);
    else this.mqttConnectorService.unSubscribeToOneToOneUserThreadTopics(conversationId, this);
  }

  private async handleUserOnlineStatus({ fromUser, status }: PresencePayload): Promise<void> {
    const linkId = await this.userService.getLinkIdFromUserId(fromUser);
    const time = status?.lastSeen;
    const isTime = typeof time === 'number' && !Number.isNaN(new Date(time).getTime());
    if (linkId !== this.state.conversationId() || !isTime) return;
    const isLive = this.heardOf.has(fromUser);
    this.heardOf.add(fromUser);
    if (time <= (this.lastSeen() ?? 0)) return;
    // A clock that is ahead must neither keep its owner online for longer nor hide that others are.
    const remaining = isLive ? STATUS_TTL_MS : Math.min(STATUS_TTL_MS, time + STATUS_TTL_MS - Date.now());
    this.lastSeen.set(time);
    this.isOnline.set(remaining >= 0);
    clearTimeout(this.statusTimer);
    if (remaining >= 0) this.statusTimer = setTimeout(() => this.isOnline.set(false), remaining);
  }

  private async handleTyping(notice: TypingPayload): Promise<void> {
    const isCurrent = this.state.sameSwitch();
    const [conversationId, rootId] = [this.state.conversationId(), this.state.getCurrentThreadRootId()];
    if (!(await this.userService.isTypingPayloadBelongsToCurrentThread(conversationId, rootId, notice))) return;
    const writer = this.users.getUserFromState(notice.fromLinkId) ?? (await this.userService.getUserDetails(notice.from));
    if (!writer || !isCurrent()) return;
    this.writer.set(writer);
    clearTimeout(this.typingTimer);
    this.typingTimer = setTimeout(() => this.writer.set(null), TYPING_LAPSE_MS);
  }
}
