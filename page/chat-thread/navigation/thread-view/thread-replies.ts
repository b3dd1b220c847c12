import { computed, inject, Injectable } from '@angular/core';
import { environment } from '@core/environment';
import { ScreenPreferences } from '@core/preferences';
import { isTombstone } from '@core/records';
import { MessageThreadService } from '@relay/threads/message-thread.service';
import { badgeText } from '@ui/badge-text';
import { Subject } from 'rxjs';
import { ChatThreadState, MessageWindow, UnreadDivider } from '../../core';
import { MessageResponses } from '../../render';

/** What a thread holds under its root: how many replies, which attachments, and which of those are unread. */
@Injectable()
export class ThreadReplies {
  private readonly state = inject(ChatThreadState);
  private readonly window = inject(MessageWindow);
  private readonly unread = inject(UnreadDivider);
  private readonly responses = inject(MessageResponses);
  private readonly threadService = inject(MessageThreadService);
  private readonly preferences = inject(ScreenPreferences);

  private readonly offersAttachments = !environment.hiddenFeature;

  /** The person has asked to see the attachments among the replies. */
  readonly attachmentsExpanded$ = new Subject<void>();

  readonly getThreadRepliesCount = computed(() => this.responses.replyCountOf(this.state.getCurrentThreadRootId() ?? ''));
  readonly hasThreadRepliesContent = computed(() => this.window.chats().length > 0 || this.getThreadRepliesCount() > 0);
  readonly attachments = computed(() => (this.offersAttachments ? this.window.attachmentMessages().map((row) => row()) : []));
  readonly hasThreadContent = computed(() => this.hasThreadRepliesContent() || this.attachments().length > 0);

  /** Every member may attach to a note; to another message only its author. */
  readonly canCurrentUserAddThreadAttachments = computed(() => {
    const root = this.state.currentThreadRootMessage();
    if (!this.offersAttachments || !root || isTombstone(root) || this.state.facts().isCutOff) return false;
    return this.state.isHeroNoteVariant() || this.state.isOwn(root);
  });
  readonly shouldDisplayThreadAttachmentsSection = computed(
    () => this.attachments().length > 0 || this.canCurrentUserAddThreadAttachments(),
  );

  /** Oldest first. */
  readonly unreadAttachments = computed(() =>
    this.attachments().filter(({ messageId }) => this.isAttachmentMessageUnread(messageId)),
  );
  readonly attachmentRailUnreadLabel = computed(() => {
    const count = this.unreadAttachments().length;
    return count > 0 ? `${badgeText(count)} unread ${count === 1 ? 'attachment' : 'attachments'}` : null;
  });

  reset(): void {
    const isPreferred = this.preferences.getPreferences().alwaysShowThreadAttachmentsInReplies === true;
    this.state.showThreadAttachmentsInReplies.set(isPreferred && this.offersAttachments);
    // Replies are counted as a message enters the window, which a root that is not stored here never does.
    const root = this.state.currentThreadRootMessage();
    if (root && !root.from) void this.threadService.getThreadCountOfGivenMessages([root]);
  }

  /** Tracked as a signal. */
  isAttachmentMessageUnread(messageId: string): boolean {
    return this.unread.unreadIds().has(messageId);
  }

  setShowThreadAttachmentsInReplies(isOn: boolean): void {
    this.state.showThreadAttachmentsInReplies.set(isOn);
    if (isOn) this.attachmentsExpanded$.next();
  }
}
