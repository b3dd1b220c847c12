import { DatePipe } from '@angular/common';
import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { MessageContentType } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { Avatar } from '@ui/avatar';
import { Icon } from '@ui/icon';
import { checkmarkDoneOutline, checkmarkOutline, eyeOutline, timeOutline } from 'ionicons/icons';
import { ChatThreadState, isSameShape, type MessageRow, MessageStatusDisplay, MessageWindow, type StatusMark } from '../core';

const MARK_ICONS: Record<StatusMark, string> = {
  pending: timeOutline,
  sent: checkmarkOutline,
  delivered: checkmarkDoneOutline,
  seen: checkmarkDoneOutline,
  seenBySome: eyeOutline,
  seenByAll: eyeOutline,
};

/** One message: who wrote it, its text, its time and how far it has come. */
@Component({
  selector: 'app-message-bubble',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar, DatePipe, Icon],
  styles: ':host { display: flex; flex-direction: column; }',
  template: `
    @if (isSystemMessage()) {
      <div class="vm-system">{{ message().msg }}</div>
    } @else {
      <article class="vm-message" [class.vm-message--first]="shape().showAvatarName" [class.vm-message--last]="shape().endsRun">
        @if (shape().showAvatarName) {
          <app-avatar size="md" [name]="senderName()" [picture]="sender()?.photo" />
          <header class="vm-message__head">
            <span class="vm-cut" dir="auto">{{ isOwn() ? 'You' : senderName() }}</span>
          </header>
        }
        <div class="vm-bubble" [class.vm-bubble--own]="isOwn()">
          <p dir="auto">{{ message().msg }}</p>
          <span class="vm-meta" [attr.data-status]="mark()">
            {{ message().createAt | date: 'h:mm a' }}
            @if (mark(); as mark) {
              <app-icon [icon]="icons[mark]" [class.is-seen]="mark === 'seen' || mark === 'seenByAll'" />
            }
          </span>
        </div>
      </article>
    }
  `,
})
export class MessageBubble {
  readonly row = input.required<MessageRow>();

  private readonly state = inject(ChatThreadState);
  private readonly window = inject(MessageWindow);
  private readonly statusDisplay = inject(MessageStatusDisplay);
  private readonly dataShareService = inject(DataShareService);

  protected readonly icons = MARK_ICONS;
  protected readonly message = computed(() => this.row()());
  protected readonly shape = computed(() => this.window.shapeOf(this.message()), { equal: isSameShape });
  protected readonly mark = computed(() => this.statusDisplay.statusMarkOf(this.message()));
  protected readonly isOwn = computed(() => this.state.isOwn(this.message()));
  protected readonly isSystemMessage = computed(() => this.message().contentType === MessageContentType.systemMessage);
  protected readonly sender = computed(() => this.dataShareService.getUserFromState(this.message().fromLinkId));
  protected readonly senderName = computed(() => this.sender()?.fullName ?? this.message().senderName);
}
