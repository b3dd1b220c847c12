import { ChangeDetectionStrategy, Component, computed, inject, input, output } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { generateConversationLastMessage } from '@core/conversations/conversation-preview';
import { ThreadUnreadCounts } from '@core/conversations/thread-unread-counts';
import { convertHTML } from '@core/messages/plain-text';
import { plainLineOf } from '@core/messages/thread-texts';
import { MessageContentType, noteContentOf, type RelayJson, type ThreadRecord } from '@core/records';
import { Today } from '@core/state/today';
import { UserState } from '@core/state/user-state';
import { customDate } from '@core/utils/dates';
import { TeamChip } from '@groups';
import { ThreadMenu } from '@message-actions/conversation-menu';
import { Avatar } from '@ui/avatar';
import { badgeText } from '@ui/badge-text';
import { Icon } from '@ui/icon';
import { SanitizeHtmlPipe } from '@ui/sanitize-html.pipe';
import {
  arrowUndoOutline,
  notificationsOffOutline,
  notificationsOutline,
  pin,
  pinOutline,
  returnDownForwardOutline,
} from 'ionicons/icons';
import { NoteDetailsPreviewComponent } from '../card/note-details-preview.component';
import { NoteKind } from '../card/note-kind';
import { NoteService } from '../note.service';

/** One thread, note or task of a list. It changes only when the store announces that its row has. */
@Component({
  selector: 'app-thread-card',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar, Icon, NoteDetailsPreviewComponent, NoteKind, SanitizeHtmlPipe, TeamChip],
  host: {
    class: 'vm-card',
    role: 'article',
    '[id]': '"thread-preview-container-" + thread().id',
    '[class.is-unread]': 'badge()',
    '(click)': 'chosen.emit()',
    '(contextmenu)': 'openMenu($event)',
  },
  templateUrl: './thread-card.component.html',
  styleUrl: './thread-card.css',
})
export class ThreadCard {
  readonly thread = input.required<ThreadRecord>();
  readonly namesConversation = input(false);
  readonly chosen = output();

  private readonly users = inject(UserState);
  private readonly conversations = inject(ConversationListModel);
  private readonly unread = inject(ThreadUnreadCounts).unreadCounterForThread;
  private readonly threadMenu = inject(ThreadMenu);
  private readonly noteService = inject(NoteService);
  private readonly today = inject(Today);

  protected readonly icons = {
    arrowUndoOutline,
    notificationsOffOutline,
    notificationsOutline,
    pin,
    pinOutline,
    returnDownForwardOutline,
  };
  protected readonly conversation = computed(() => this.conversations.getConversationById(this.thread().conversationRefId));
  protected readonly root = computed(() => this.thread().threadInfo ?? undefined);
  private readonly unreadCount = computed(() => this.unread().get(this.thread().id)?.unreadCount ?? 0);
  protected readonly badge = computed(() => badgeText(this.unreadCount()));
  protected readonly sender = computed(() => this.users.getUserFromState(this.root()?.fromLinkId || this.root()?.from));
  protected readonly description = computed(() => this.plain(this.note()?.details));

  protected readonly note = computed(() => {
    const root = this.root();
    return root?.contentType === MessageContentType.note ? noteContentOf(root) : undefined;
  });

  /** An HTML fragment. */
  protected readonly title = computed(() => {
    const [root, title] = [this.root(), this.note()?.title.trim()];
    if (title) return convertHTML(title);
    return root ? generateConversationLastMessage(root, this.users, true) : convertHTML(this.plain(this.thread().threadTitle));
  });

  protected readonly lastReply = computed(() => {
    this.today.date();
    const { lastMessageObj: last } = this.thread();
    return last && { html: generateConversationLastMessage(last, this.users), time: customDate(last.createAt) };
  });

  protected changeTaskStatus(event: Event, task: RelayJson): void {
    event.stopPropagation();
    void this.noteService.toggleTaskStatus(task);
  }

  protected pinOrUnpinThread(event: Event): void {
    event.stopPropagation();
    void this.threadMenu.setPreferences(this.thread().id, { pinned: !this.thread().pinned });
  }

  protected muteOrUnmuteThread(event: Event): void {
    event.stopPropagation();
    void this.threadMenu.setPreferences(this.thread().id, { muted: !this.thread().muted });
  }

  protected openMenu(event: MouseEvent): void {
    event.preventDefault();
    void this.threadMenu.open(event, { ...this.thread(), unreadCount: this.unreadCount() });
  }

  private plain(text: string | undefined): string {
    return plainLineOf(text, this.root() ?? {}, this.users);
  }
}
