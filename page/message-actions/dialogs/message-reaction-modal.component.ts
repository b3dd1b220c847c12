import { ChangeDetectionStrategy, Component, computed, ElementRef, inject, input, linkedSignal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import type { RelayJson } from '@core/records';
import { UserState } from '@core/state/user-state';
import { MessageReactionService } from '@relay/reactions/message-reaction.service';
import { OverlayHandle } from '@ui/overlays';
import { IconButton } from '@ui/icon-button';
import { closeOutline } from 'ionicons/icons';
import { PersonRow } from './person-row';

/** Who reacted to a message with what, kept up to date while it is open. The user's own rows come first. */
@Component({
  selector: 'app-message-reaction-modal',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [PersonRow, IconButton],
  host: { class: 'vm-dialog', tabindex: '-1' },
  styles: `
    :host {
      height: 380px;
    }
    .vm-dialog__head {
      justify-content: space-between;
    }
    .vm-tabs {
      overflow-x: auto;
      scrollbar-width: thin;
    }
    .vm-tab {
      flex: none;
      width: 50px;
      padding: 0;
    }
    .emoji {
      max-width: 6em;
      font-size: 20px;
      line-height: 28px;
    }
  `,
  template: `
    <header class="vm-dialog__head">
      <div class="vm-tabs" role="group" aria-label="Filter">
        @for (emoji of segments(); track emoji) {
          <button
            type="button"
            class="vm-tab vm-cut"
            [class.emoji]="emoji"
            [class.is-selected]="emoji === segmentValue()"
            [attr.aria-pressed]="emoji === segmentValue()"
            (click)="segmentValue.set(emoji)"
          >
            {{ emoji || 'All' }}
          </button>
        }
      </div>
      <button appIconButton="Close" [icon]="closeIcon" (click)="handle.dismiss()"></button>
    </header>
    <div class="vm-dialog__body vm-dialog__body--list vm-scroll">
      @for (row of rows(); track row.user.id + row.emoji) {
        <app-person-row [user]="row.user">
          @if (row.isMine && canUndo()) {
            <button
              appIconButton="Remove reaction"
              [icon]="closeIcon"
              class="vm-icon-button--small"
              (click)="undoReaction(row.emoji)"
            ></button>
          }
          <span class="emoji vm-cut">{{ row.emoji }}</span>
        </app-person-row>
      } @empty {
        <div class="vm-empty">No reactions to show.</div>
      }
    </div>
  `,
})
export class MessageReactionModalComponent {
  readonly message = input.required<RelayJson>();
  readonly canUndo = input(true);
  readonly onUndo = input.required<(emoji: string) => void>();

  protected readonly handle = inject(OverlayHandle);
  private readonly reactionService = inject(MessageReactionService);
  private readonly users = inject(UserState);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  private readonly reactionsChanged = toSignal(this.reactionService.reactionsUpdated$, { equal: () => false });
  private readonly reactionMap = computed(() => {
    this.reactionsChanged();
    return this.reactionService.getReactionFromState(this.message().messageId).usersReaction;
  });

  protected readonly closeIcon = closeOutline;
  /** The emoji in use, after the empty text, which stands for all of them. */
  protected readonly segments = computed(() => ['', ...this.reactionMap().keys()]);
  protected readonly segmentValue = linkedSignal<string[], string>({
    source: this.segments,
    computation: (segments, chosen) => (chosen && segments.includes(chosen.value) ? chosen.value : ''),
  });
  protected readonly rows = computed(() =>
    [...this.reactionMap()]
      .filter(([emoji]) => !this.segmentValue() || emoji === this.segmentValue())
      .flatMap(([emoji, linkIds]) => [...linkIds].flatMap((linkId) => this.rowOf(linkId, emoji)))
      .sort((a, b) => Number(b.isMine) - Number(a.isMine)),
  );

  protected undoReaction(emoji: string): void {
    // The pressed button is about to go, and would take the keyboard out of the dialog.
    this.element.focus();
    this.onUndo()(emoji);
  }

  private rowOf(linkId: string, emoji: string) {
    const user = this.users.getUserFromState(linkId);
    return user ? [{ user, emoji, isMine: linkId === this.users.getCurrentUserLinkId() }] : [];
  }
}
