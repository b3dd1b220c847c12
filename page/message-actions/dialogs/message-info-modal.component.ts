import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import type { RelayJson, User } from '@core/records';
import { UserState } from '@core/state/user-state';
import { MessageInfoService } from '@relay/receipts/message-info.service';
import { OverlayHandle } from '@ui/overlays';
import { IconButton } from '@ui/icon-button';
import { closeOutline } from 'ionicons/icons';
import { PersonRow } from './person-row';

/** Who has read a message, who has only received it, and how many are missing. */
@Component({
  selector: 'app-message-info-modal',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [PersonRow, IconButton],
  host: { class: 'vm-dialog' },
  styles: `
    :host {
      max-height: min(640px, 100vh - 48px);
    }
    h3 {
      margin-bottom: 0;
    }
    p {
      margin: 0;
      padding: var(--vm-4);
      font: var(--vm-type-small);
      color: var(--vm-text-2);
    }
  `,
  template: `
    <header class="vm-dialog__head">
      <h2 class="vm-dialog__title">Message info</h2>
      <button appIconButton="Close" [icon]="closeIcon" (click)="handle.dismiss()"></button>
    </header>
    <div class="vm-dialog__body vm-dialog__body--list vm-scroll">
      @for (section of sections(); track section.title) {
        <h3 class="vm-section vm-section--plain">{{ section.title }}</h3>
        @for (user of section.users; track user.id) {
          <app-person-row [user]="user" />
        }
        @if (section.remaining > 0) {
          <p>{{ section.remaining }}&nbsp;remaining</p>
        }
      }
    </div>
  `,
})
export class MessageInfoModalComponent {
  readonly message = input.required<RelayJson>();

  protected readonly handle = inject(OverlayHandle);
  private readonly messageInfoService = inject(MessageInfoService);
  private readonly conversations = inject(ConversationListModel);
  private readonly users = inject(UserState);

  private readonly receiptsChanged = toSignal(this.messageInfoService.messageStatusChanges$, { equal: () => false });

  protected readonly closeIcon = closeOutline;
  protected readonly sections = computed(() => {
    this.receiptsChanged();
    const { messageId, groupId, conversationRefId } = this.message();
    const readers = this.usersOf(this.messageInfoService.getReadUsersOfMessage(messageId));
    const receivers = this.usersOf(this.messageInfoService.getDeliveredUsersOfMessage(messageId));
    const recipientCount = groupId ? (this.conversations.getConversationById(conversationRefId)?.memberCount ?? 0) - 1 : 1;

    const read = { title: 'READ BY', users: readers, remaining: recipientCount - readers.length };
    const delivered = { title: 'DELIVERED TO', users: receivers, remaining: read.remaining - receivers.length };
    return receivers.length > 0 || delivered.remaining > 0 ? [read, delivered] : [read];
  });

  /** Whoever is unknown here counts among the remaining. */
  private usersOf(linkIds: ReadonlySet<string>): User[] {
    return [...linkIds].flatMap((linkId) => this.users.getUserFromState(linkId) ?? []);
  }
}
