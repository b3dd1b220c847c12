import { DatePipe } from '@angular/common';
import { ChangeDetectionStrategy, Component, DestroyRef, effect, inject, input, signal, untracked } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { LoggerService } from '@core/logging/logger.service';
import type { ConversationRecord, User } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { Avatar } from '@ui/avatar';
import { KeyboardOwner } from '@ui/keyboard';
import { OverlayHandle, Toasts } from '@ui/overlays';
import { type GroupInfoSummary, GroupService } from '../directory/group.service';

/** The group behind an invitation, with the way into it. */
@Component({
  selector: 'app-shared-url',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar, DatePipe],
  host: { class: 'vm-dialog vm-dialog--ask' },
  template: `
    <app-avatar kind="group" size="lg" [name]="groupInfo().name" [picture]="groupInfo().photo" />
    <h2 dir="auto">{{ groupInfo().name }}</h2>
    <p>
      Created by <bdi>{{ owner()?.fullName }}</bdi> on {{ convo().createdAt | date: 'dd/MM/yyyy' }}
    </p>
    <p>{{ groupInfo().member }} Members</p>
    <!-- The button doesn't have the keyboard at first: a blank that is typed on would join the group. -->
    <footer class="vm-dialog__foot" tabindex="-1" cdkFocusInitial>
      <button type="button" class="vm-button vm-button--primary" [disabled]="isJoining()" (click)="enter()">
        {{ groupInfo().isAlreadyMember ? 'Open Group' : 'Join Group' }}
      </button>
    </footer>
  `,
  styles: `
    :host {
      padding: var(--vm-8) var(--vm-6) var(--vm-6);
      text-align: center;
      overflow-wrap: anywhere;
    }
    app-avatar {
      margin-inline: auto;
    }
    h2 {
      margin: var(--vm-5) 0 var(--vm-2);
      font: var(--vm-type-title);
    }
    p {
      margin: 0;
      color: var(--vm-text-2);
    }
    footer {
      padding: 0;
      box-shadow: none;
    }
    button {
      width: 100%;
      margin-top: var(--vm-8);
    }
  `,
})
export class SharedUrlComponent {
  private readonly handle = inject(OverlayHandle);
  private readonly groupService = inject(GroupService);
  private readonly conversations = inject(ConversationListModel);
  private readonly dataShare = inject(DataShareService);
  private readonly keyboard = inject(KeyboardOwner);
  private readonly toasts = inject(Toasts);
  private readonly logger = inject(LoggerService);
  private readonly destroyRef = inject(DestroyRef);

  readonly groupInfo = input.required<GroupInfoSummary & { isAlreadyMember: boolean; shareUrl: string }>();
  readonly owner = input<User | null>(null);
  readonly convo = input.required<ConversationRecord>();

  protected readonly isJoining = signal(false);
  private readonly hasJoined = signal(false);
  private mayOpen = () => true;

  constructor() {
    // The group comes by an event of its own. Until then the dialog stays: words for the group would go to the chat beneath.
    effect(() => {
      const group = this.conversations.getConversationById(this.groupInfo().id);
      if (this.hasJoined() && group && !group.hasLeftGroup) untracked(() => this.open());
    });
  }

  protected enter(): void {
    const group = this.groupInfo();
    this.mayOpen = this.keyboard.claim();
    if (group.isAlreadyMember) return this.open();
    this.isJoining.set(true);
    this.groupService
      .joinGroup(group.shareUrl)
      .pipe(takeUntilDestroyed(this.destroyRef))
      .subscribe({
        next: () => this.hasJoined.set(true),
        error: (error: unknown) => {
          this.logger.error('SharedUrlComponent: the group was not joined', group.id, error);
          this.toasts.presentToast('Could not join the group');
          this.isJoining.set(false);
        },
      });
  }

  private open(): void {
    const group = this.groupInfo();
    void this.handle.dismiss().then(() => this.mayOpen() && this.dataShare.onOpenConversationFromShareUrl$.next(group));
  }
}
