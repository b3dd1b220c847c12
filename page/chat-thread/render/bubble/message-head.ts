import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { quoteOf, QuoteType, type RelayJson } from '@core/records';
import { Icon } from '@ui/icon';
import { arrowRedoOutline, arrowUndoOutline, pencilOutline, ribbonOutline, shieldCheckmarkOutline } from 'ionicons/icons';
import { ChatThreadState, ColumnConversation } from '../../core';

const OWNER = { text: 'Owner', icon: ribbonOutline };
const ADMIN = { text: 'Admin', icon: shieldCheckmarkOutline };
const GUEST = { text: 'Guest', icon: null };
const LABELS = [
  { text: QuoteType.forwarded, icon: arrowRedoOutline },
  { text: QuoteType.replied, icon: arrowUndoOutline },
  { text: QuoteType.edited, icon: pencilOutline },
];

/** The line above the first bubble of a run: the sender, their role in the group, and what was done to the message. */
@Component({
  selector: 'app-message-head',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon],
  host: { class: 'vm-message__head' },
  template: `
    @if (opens()) {
      <button type="button" class="vm-cut" dir="auto" aria-haspopup="menu">{{ name() }}</button>
    } @else {
      <span class="vm-cut" dir="auto">{{ name() }}</span>
    }
    @if (role(); as role) {
      <span class="vm-message__role">
        @if (role.icon) {
          <app-icon class="vm-icon--xs" [icon]="role.icon" />
        }
        {{ role.text }}
      </span>
    }
    @if (label(); as label) {
      <span class="vm-message__quote-type"><app-icon class="vm-icon--xs" [icon]="label.icon" />{{ label.text }}</span>
    }
  `,
})
export class MessageHead {
  readonly message = input.required<RelayJson>();
  readonly name = input.required<string>();
  /** A press on the name leads to the person. */
  readonly opens = input(false);

  private readonly state = inject(ChatThreadState);
  private readonly conversation = inject(ColumnConversation);

  protected readonly label = computed(() => LABELS.find(({ text }) => text === quoteOf(this.message()).quoteType));
  protected readonly role = computed(() => {
    if (!this.state.isGroup()) return null;
    const linkId = this.message().fromLinkId || this.message().from;
    if (this.conversation.isOwner(linkId)) return OWNER;
    if (this.conversation.isAdmin(linkId)) return ADMIN;
    return this.conversation.isGuest(linkId) ? GUEST : null;
  });
}
