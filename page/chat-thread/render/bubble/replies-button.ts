import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import type { RelayJson } from '@core/records';
import { MessageInfoService } from '@relay/receipts/message-info.service';
import { Icon } from '@ui/icon';
import { Name } from '@ui/name';
import { chatbubblesOutline } from 'ionicons/icons';
import { scan } from 'rxjs';
import { ColumnActions } from '../../core';

/** Under a message: how many replies it has, a dot while some are unread, and the way into its thread. */
@Component({
  selector: 'app-replies-button',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon, Name],
  template: `
    @let label = 'Open replies: ' + text();
    <button type="button" class="vm-replies" [appName]="label" (click)="actions.openReplies(message())">
      <app-icon [icon]="icon" />{{ text() }}
      @if (hasUnread()) {
        <i></i>
      }
    </button>
  `,
  styles: ':host { display: contents; }',
})
export class RepliesButton {
  readonly message = input.required<RelayJson>();
  readonly count = input.required<number>();

  protected readonly actions = inject(ColumnActions);
  private readonly messageInfoService = inject(MessageInfoService);
  private readonly unreadChanges = toSignal(this.messageInfoService.unreadCountChanges$.pipe(scan((changes) => changes + 1, 0)));

  protected readonly icon = chatbubblesOutline;
  protected readonly text = computed(() => ['Reply', '1 reply'][this.count()] ?? `${this.count()} replies`);
  protected readonly hasUnread = computed(() => {
    this.unreadChanges();
    return this.messageInfoService.getSelfUnreadMessages(this.message().messageId).size > 0;
  });
}
