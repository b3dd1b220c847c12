import { AsyncPipe } from '@angular/common';
import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { formatBytes } from '@core/messages/content-json';
import { MentionNames } from '@core/messages/mention-names';
import { messageNameOf } from '@core/messages/message-kinds';
import { resolveMessagePreviewIcon } from '@core/messages/message-preview';
import { MessageText } from '@core/messages/message-text';
import { contentOf, MessageContentType as Type, noteContentOf, type RelayJson } from '@core/records';
import { UserState } from '@core/state/user-state';
import { getClockTime, getShortDate } from '@core/utils/dates';
import { AttachmentThumbPipe, DownloadProgressStatusUiComponent, FileKind, hasThumbnail, WebLinkPreviewComponent } from '@media';
import { Avatar } from '@ui/avatar';
import { Icon } from '@ui/icon';
import { Tooltip } from '@ui/tooltip';
import { play } from 'ionicons/icons';
import { NoteDetailsPreviewComponent } from '../card/note-details-preview.component';
import { NoteKind } from '../card/note-kind';

/** The message that a note is made from, as it will be attached. */
@Component({
  selector: 'app-source-message',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [
    AsyncPipe,
    AttachmentThumbPipe,
    Avatar,
    DownloadProgressStatusUiComponent,
    FileKind,
    Icon,
    MessageText,
    NoteDetailsPreviewComponent,
    NoteKind,
    Tooltip,
    WebLinkPreviewComponent,
  ],
  host: { '[id]': '"noteMsgDiv_" + message().messageId' },
  styles: `
    :host {
      --inset: var(--vm-hover);
      --soft: var(--vm-text-3);
      --link: var(--vm-accent-text);
      display: grid;
      grid-template-columns: 36px minmax(0, 1fr);
      column-gap: var(--vm-5);
      padding: var(--vm-5);
      border-radius: var(--vm-r-md);
      font: var(--vm-type-body);
      background: var(--vm-surface-2);
      overflow-wrap: anywhere;
    }
    .body {
      display: grid;
      grid-template-columns: minmax(0, 1fr);
      gap: var(--vm-2);
    }
    b {
      font-weight: 600;
    }
    time {
      display: block;
      font: var(--vm-type-caption);
      color: var(--soft);
    }
    img {
      max-width: min(100%, 240px);
      max-height: 160px;
      border-radius: var(--vm-r-sm);
    }
    .picture {
      position: relative;
      justify-self: start;
    }
    .picture img {
      display: block;
    }
    .vm-file,
    web-link-preview {
      max-width: 340px;
      margin: 0;
    }
    .vm-file {
      cursor: default;
    }
    .lines {
      display: -webkit-box;
      -webkit-box-orient: vertical;
      -webkit-line-clamp: 3;
      overflow: hidden;
    }
  `,
  template: `
    @if (note(); as note) {
      <app-note-kind [note]="note" />
      <div class="body">
        <b class="lines" dir="auto">{{ label() }}</b>
        <span class="lines" dir="auto">{{ details() }}</span>
        <app-note-details-preview [chat]="message()" />
      </div>
    } @else {
      <app-avatar size="md" [name]="sender()?.fullName" [picture]="sender()?.photo" />
      <div class="body">
        <div>
          <b dir="auto">{{ sender()?.fullName }}</b>
          <time>{{ time() }}</time>
        </div>
        @if (hasThumb() && (message() | attachmentThumb | async); as url) {
          <div class="picture">
            <img draggable="false" [alt]="label()" [src]="url" />
            @if (isMoving()) {
              <span class="vm-play"><app-icon [icon]="playIcon" /></span>
            }
          </div>
        }
        @switch (form()) {
          @case ('file') {
            <div class="vm-file">
              <app-file-kind [fileName]="label()" />
              <span class="vm-cut">
                <b class="vm-cut" dir="auto" [appTooltip]="label()">{{ label() }}</b>
                <small>{{ size() }}</small>
              </span>
              <app-download-progress-status-ui [message]="message()" />
            </div>
          }
          @case ('link') {
            <web-link-preview [message]="message()" />
          }
          @case ('named') {
            <span class="vm-call"><app-icon class="vm-icon--sm" [icon]="icon()" />{{ label() }}</span>
          }
        }
        @if (message().msg; as text) {
          <app-message-text [text]="text" [mentionUsers]="message().mentionUsers" />
        }
      </div>
    }
  `,
})
export class SourceMessage {
  readonly message = input.required<RelayJson>();

  private readonly users = inject(UserState);
  private readonly mentionNames = inject(MentionNames);

  protected readonly playIcon = play;
  private readonly type = computed(() => this.message().contentType);
  protected readonly note = computed(() => (this.type() === Type.note ? noteContentOf(this.message()) : null));
  protected readonly details = computed(() =>
    this.mentionNames.getFilteredChatMsgForNotification(this.note()?.details ?? '', this.message()),
  );
  protected readonly sender = computed(() => this.users.getUserFromState(this.message().fromLinkId));
  protected readonly time = computed(
    () => `${getShortDate(this.message().modifyAt)} at ${getClockTime(this.message().modifyAt)}`,
  );
  protected readonly label = computed(() => messageNameOf(this.message()));
  protected readonly icon = computed(() => resolveMessagePreviewIcon(this.message()));
  protected readonly size = computed(() => formatBytes(contentOf(this.message()).size));
  protected readonly hasThumb = computed(() => this.type() !== Type.webLink && hasThumbnail(this.message()));
  protected readonly isMoving = computed(() => this.type() === Type.video || this.type() === Type.giphy);
  protected readonly form = computed(() => {
    if (this.type() === Type.file || this.type() === Type.document) return 'file';
    if (this.type() === Type.webLink) return 'link';
    return this.type() === Type.text || this.hasThumb() ? null : 'named';
  });
}
