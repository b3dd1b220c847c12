import { AsyncPipe } from '@angular/common';
import { ChangeDetectionStrategy, Component, computed, inject, input, output } from '@angular/core';
import { MentionNames } from '@core/messages/mention-names';
import { messageIconOf, messageNameOf } from '@core/messages/message-kinds';
import { MessageContentType, noteContentOf } from '@core/records';
import { UserState } from '@core/state/user-state';
import { AttachmentThumbPipe, hasThumbnail, sameFiles } from '@media';
import { Icon } from '@ui/icon';
import { IconButton } from '@ui/icon-button';
import { Tooltip } from '@ui/tooltip';
import { closeOutline, createOutline, returnDownBackOutline } from 'ionicons/icons';
import type { ReplyWindowData } from '../composer-state';
import { ComposerBanner } from './composer-banner';

/** The strip above the editor that tells that a message is being answered, and which, or that one is being edited. */
@Component({
  selector: 'replying',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [AsyncPipe, AttachmentThumbPipe, ComposerBanner, Icon, IconButton, Tooltip],
  styles: `
    :host {
      display: block;
    }
    .vm-composer__banner + .vm-composer__banner {
      padding: var(--vm-2) 14px 0;
    }
    .vm-quote {
      align-items: center;
      min-width: 0;
      color: var(--vm-text-2);
      cursor: default;
    }
    .vm-quote div {
      flex: 1;
    }
    .vm-quote b,
    .vm-quote span {
      width: fit-content;
      max-width: 100%;
    }
  `,
  template: `
    <app-composer-banner
      [icon]="isEditing() ? icons.edit : icons.reply"
      [text]="isEditing() ? 'Edit Message' : 'Replying to ' + subject()"
      (cancelled)="onReplyWindowClose.emit({ keepsFiles: false })"
    />
    @if (!isEditing()) {
      <div class="vm-composer__banner">
        <div class="vm-quote">
          @if (hasPicture() && (files() | attachmentThumb | async); as picture) {
            <img alt="" draggable="false" [src]="picture" />
          } @else if (icon(); as icon) {
            <app-icon [icon]="icon" />
          }
          <div>
            @let author = isOwn() ? 'You' : senderName();
            <b class="vm-cut" dir="auto" [appTooltip]="author">{{ author }}</b>
            <span class="vm-cut" dir="auto" [appTooltip]="formattedMsg() ? '' : name()">{{ formattedMsg() || name() }}</span>
          </div>
          <button
            appIconButton="Remove quote"
            class="vm-icon-button--tiny"
            [icon]="icons.close"
            (click)="onReplyWindowClose.emit({ keepsFiles: true })"
          ></button>
        </div>
      </div>
    }
  `,
})
export class ReplyingComponent {
  readonly replyingMessageData = input.required<ReplyWindowData>();
  readonly onReplyWindowClose = output<{ keepsFiles: boolean }>();

  private readonly users = inject(UserState);
  private readonly mentionNames = inject(MentionNames);

  private readonly message = computed(() => this.replyingMessageData().msgPayload);
  protected readonly icons = { close: closeOutline, edit: createOutline, reply: returnDownBackOutline };
  protected readonly files = sameFiles(this.message);
  protected readonly hasPicture = computed(() => hasThumbnail(this.files()));
  protected readonly isEditing = computed(() => this.replyingMessageData().isEditing);
  protected readonly isOwn = computed(() => this.users.isMe(this.message()));
  protected readonly icon = computed(() => messageIconOf(this.message()));
  protected readonly name = computed(() => messageNameOf(this.message()));
  protected readonly formattedMsg = computed(() =>
    this.mentionNames.getFilteredChatMsgForNotification(this.message().msg, this.message()),
  );
  protected readonly senderName = computed(() => this.users.senderNameOf(this.message()));
  protected readonly subject = computed(() => {
    const message = this.message();
    if (message.contentType === MessageContentType.note) return noteContentOf(message).noteType;
    return this.isOwn() ? 'yourself' : this.senderName() || 'message';
  });
}
