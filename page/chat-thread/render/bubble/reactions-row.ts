import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import type { RelayJson } from '@core/records';
import { UserState } from '@core/state/user-state';
import { Icon } from '@ui/icon';
import { Name } from '@ui/name';
import { Tooltip } from '@ui/tooltip';
import { peopleOutline } from 'ionicons/icons';
import { ChatThreadState, ColumnActions, shouldDisableContextMenuEmoji } from '../../core';
import { MessageResponses } from '../message-responses';

const MOST_NAMES = 10;

/** A chip for each emoji with which people reacted. Pressing one adds the user's own reaction, or takes it back. */
@Component({
  selector: 'app-reactions-row',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon, Name, Tooltip],
  host: { class: 'vm-reactions' },
  styles: '.vm-cut { max-width: 6em; font-size: 14px; } button:disabled { cursor: default; }',
  template: `
    @for (chip of chips(); track chip.emoji) {
      <button
        type="button"
        class="vm-reaction"
        [class.my-single-reaction-container]="chip.isMine"
        [attr.aria-pressed]="chip.isMine"
        [disabled]="!canReact()"
        [appTooltip]="chip.names"
        (click)="actions.sendReaction(message(), chip.emoji)"
      >
        <span class="vm-cut">{{ chip.emoji }}</span> {{ chip.count }}
      </button>
    }
    <button type="button" class="vm-reaction" appName="Show reactions" (click)="actions.openMessageReactions(message())">
      <app-icon class="vm-icon--xs" [icon]="listIcon" />
    </button>
  `,
})
export class ReactionsRow {
  readonly message = input.required<RelayJson>();

  protected readonly actions = inject(ColumnActions);
  private readonly responses = inject(MessageResponses);
  private readonly state = inject(ChatThreadState);
  private readonly users = inject(UserState);

  private readonly summary = computed(() => this.responses.reactionsTo(this.message().messageId));
  protected readonly listIcon = peopleOutline;
  protected readonly canReact = computed(() => !shouldDisableContextMenuEmoji(this.message(), this.state.facts()));
  protected readonly chips = computed(() =>
    Array.from(this.summary().usersReaction, ([emoji, linkIds]) => ({
      emoji,
      count: linkIds.size,
      isMine: this.summary().myReaction.has(emoji),
      names: this.namesOf([...linkIds]),
    })),
  );

  private namesOf(linkIds: string[]): string {
    const ownLinkId = this.users.getCurrentUserLinkId();
    const nameOf = (id: string) => (id === ownLinkId ? 'You' : this.users.getUserFromState(id)?.fullName || 'Unknown Contact');
    const names = linkIds.slice(0, MOST_NAMES).map(nameOf).join(', ');
    return linkIds.length > MOST_NAMES ? `${names}, …` : names;
  }
}
