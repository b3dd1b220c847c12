import { ChangeDetectionStrategy, Component, computed, ElementRef, inject } from '@angular/core';
import { KeyboardOwner } from '@ui/keyboard';
import { isPhoneNumber, maskPhone } from '@core/utils/text-patterns';
import { Icon } from '@ui/icon';
import { banOutline, lockOpenOutline } from 'ionicons/icons';
import { ChatThreadState, ColumnConversation, MessageWindow } from '../../core';
import { ComposerState } from '../composer-state';

/** Why the user can't write here, and the offer to block a stranger. */
@Component({
  selector: 'app-composer-notices',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon],
  host: { '[attr.tabindex]': 'standsIn() ? -1 : null' },
  styles: `
    :host {
      display: grid;
      gap: var(--vm-4);
      max-width: calc(var(--chat-readable-width) - 8px);
      margin: 0 auto;
      border-radius: var(--vm-r-lg);
    }
    .notice {
      display: flex;
      flex-wrap: wrap;
      align-items: center;
      justify-content: center;
      text-align: center;
      gap: var(--vm-4) var(--vm-5);
      min-height: 52px;
      padding: var(--vm-4) var(--vm-6);
      border-radius: var(--vm-r-lg);
      font: var(--vm-type-small);
      color: var(--vm-text-2);
      background: var(--vm-surface);
      box-shadow: 0 0 0 1px var(--vm-line);
    }
    .notice > app-icon {
      color: var(--vm-danger);
    }
    .text {
      flex: 1 1 180px;
      text-align: start;
    }
    .stranger {
      margin-bottom: var(--vm-4);
    }
    strong {
      display: block;
      font: var(--vm-type-strong);
      color: var(--vm-text);
    }
  `,
  template: `
    @if (state.hasLeftGroup()) {
      <div class="notice" role="status">You can't reply to this conversation</div>
    } @else if (state.isRestrictedGroup()) {
      <div class="notice" role="status">Only the owner and admins can send messages here</div>
    } @else if (state.isFetchingUserDetails()) {
      <div class="notice" role="status"><i class="vm-spin"></i>Please wait, fetching details</div>
    } @else if (state.isUserAlreadyDeleted()) {
      <div class="notice" role="status">You can't send messages as user already deleted account</div>
    }
    @if (state.isBlocked()) {
      <div class="notice" role="status" aria-live="polite">
        <app-icon [icon]="icons.blocked" />
        <div class="text">
          <strong>Contact blocked</strong>
          You’ve blocked this participant. You can’t send messages to {{ contact() }}.
        </div>
        <button type="button" class="vm-button vm-button--outlined" (click)="conversation.onUnBlock()">
          <app-icon [icon]="icons.unblock" />Unblock
        </button>
      </div>
    } @else if (isUnknownSender()) {
      <div class="notice stranger">
        <span class="text">The sender is not in your contact list</span>
        <button type="button" class="vm-button vm-button--outlined" (click)="conversation.onBlock()">Block</button>
      </div>
    }
  `,
})
export class ComposerNotices {
  protected readonly state = inject(ChatThreadState);
  protected readonly conversation = inject(ColumnConversation);
  private readonly window = inject(MessageWindow);
  private readonly composer = inject(ComposerState);

  protected readonly icons = { blocked: banOutline, unblock: lockOpenOutline };

  /** In the editor's place. It gives the keyboard up when the editor returns. */
  protected readonly standsIn = computed(() => !this.composer.canWrite() && !this.state.isFetchingUserDetails());

  protected readonly isUnknownSender = computed(() => {
    const { state } = this;
    const isStranger = !state.isGroup() && !state.isSelfChat() && !state.hasInContact() && !state.isExistSelfMsg();
    // Of a stranger who has only just written, the phone has nothing older, and answers "not found".
    const { oldestMsgSyncCompleted, olderMessageNotFound } = state.currentSelectedConversation();
    const hasWholeHistory = this.window.chats().length > 0 && !!(oldestMsgSyncCompleted || olderMessageNotFound);
    return isStranger && hasWholeHistory && state.isConversationColumn();
  });

  protected readonly contact = computed(() => {
    const phone = this.state.contactPhoneNo();
    if (!phone) return 'this contact';
    const whole = isPhoneNumber(phone) ? phone.replace(/^\+?/, '+') : phone;
    return this.state.hasInContact() ? whole : maskPhone(whole);
  });

  constructor() {
    // Not "Unblock" gets the keyboard: the next blank that is typed would press it.
    const place = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    const isOpen = () => this.standsIn() && !this.state.isCurrentColumnDisabled();
    inject(KeyboardOwner).addTarget({ place, isOpen, take: () => place.focus({ preventScroll: true }) });
  }
}
