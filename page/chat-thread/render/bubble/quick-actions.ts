import { ChangeDetectionStrategy, Component, computed, ElementRef, inject, input, model, viewChild } from '@angular/core';
import { isThreadAttachmentMessage, type RelayJson } from '@core/records';
import { Icon } from '@ui/icon';
import { IconButton } from '@ui/icon-button';
import { Name } from '@ui/name';
import { arrowUndoOutline, chatbubblesOutline, documentTextOutline, ellipsisHorizontal, happyOutline } from 'ionicons/icons';
import {
  canShowDragForwardHandle,
  ChatThreadState,
  ColumnActions,
  MessageHighlights,
  shouldDisableContextMenuEmoji,
  shouldDisableReply,
  shouldDisableReplyInThread,
} from '../../core';
import { DragControls } from './drag-controls';

/** The bar at a bubble's corner, shown while the pointer is on the message, the keyboard in the bar, or a menu of it open. */
@Component({
  selector: 'app-quick-actions',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [DragControls, Icon, Name, IconButton],
  host: {
    class: 'vm-actions',
    '[class.is-awake]': 'isAwake() || canDrag()',
    '[class.context-menu--active]': 'hasOpenMenu()',
    '(focusin)': 'isAwake.set(true)',
  },
  template: `
    @if (canDrag()) {
      <app-drag-controls [message]="message()" />
    }
    @if (isAwake() && canAddToNote()) {
      <button appIconButton="Add to note" [icon]="icons.note" (click)="actions.onAddNoteClick(message())"></button>
    }
    @if (isAwake() && canReact()) {
      <button
        #react
        appIconButton="Add reaction"
        [icon]="icons.react"
        aria-haspopup="dialog"
        (click)="actions.onMoreReactionClick(message(), react.element)"
      ></button>
    }
    @if (isAwake() && canReply()) {
      <button appIconButton="Reply" [icon]="icons.reply" (click)="actions.onReplyButtonClick(message())"></button>
    }
    @if (isAwake() && canReplyInThread()) {
      <button appIconButton="Reply in thread" [icon]="icons.thread" (click)="actions.openReplies(message())"></button>
    }
    <button
      #more
      type="button"
      class="vm-icon-button"
      appName="More actions"
      aria-haspopup="menu"
      (click)="actions.onRightClick(message(), more)"
    >
      @if (isAwake()) {
        <app-icon [icon]="icons.more" />
      }
    </button>
  `,
})
export class QuickActions {
  readonly message = input.required<RelayJson>();
  /** Most bars are never seen. Until pointer or keyboard come near, one is no more than a button for Tab to find. */
  readonly isAwake = model(false);

  protected readonly actions = inject(ColumnActions);
  private readonly state = inject(ChatThreadState);
  private readonly highlights = inject(MessageHighlights);

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly more = viewChild.required<ElementRef<HTMLElement>>('more');
  protected readonly icons = {
    note: documentTextOutline,
    react: happyOutline,
    reply: arrowUndoOutline,
    thread: chatbubblesOutline,
    more: ellipsisHorizontal,
  };
  /** While messages are being ticked, every bar shows its box. */
  protected readonly canDrag = computed(
    () =>
      (this.isAwake() || this.state.dragForwardMultiSelectActive()) &&
      !(this.state.isHeroNoteVariant() && this.state.isCurrentThreadRootMessage(this.message().messageId)) &&
      canShowDragForwardHandle(this.message(), this.state.facts()),
  );
  protected readonly canReact = computed(() => !shouldDisableContextMenuEmoji(this.message(), this.state.facts()));
  protected readonly canAddToNote = computed(() => {
    const [state, message] = [this.state, this.message()];
    const standsAside = state.isCurrentThreadRootMessage(message.messageId) || isThreadAttachmentMessage(message);
    return state.facts().hasNoteEntry && state.isOwn(message) && !standsAside && this.canReact();
  });
  protected readonly canReply = computed(() => !shouldDisableReply(this.message(), this.state.facts()));
  protected readonly canReplyInThread = computed(() => {
    const isShownRoot = this.state.isCurrentThreadRootMessage(this.message().messageId);
    return !shouldDisableReplyInThread(this.message(), isShownRoot, this.state.facts());
  });
  protected readonly hasOpenMenu = computed(() => {
    const highlighted = this.isAwake() ? this.highlights.highlighted() : null;
    return highlighted?.messageId === this.message().messageId && highlighted.pulse === null;
  });

  focus(button: 'first' | 'last'): void {
    const first = this.element.querySelector<HTMLElement>('button:not([tabindex="-1"])')!;
    (button === 'first' ? first : this.more().nativeElement).focus();
  }

  press(): void {
    this.more().nativeElement.click();
  }
}
