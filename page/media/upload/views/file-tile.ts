import { AsyncPipe } from '@angular/common';
import { ChangeDetectionStrategy, Component, computed, effect, inject, input, output } from '@angular/core';
import { messageIconOf } from '@core/messages/message-kinds';
import { contentOf, MessageContentType as Type, type RelayJson } from '@core/records';
import { Icon } from '@ui/icon';
import { KeyLeadsTo } from '@ui/key-leads-to';
import { Name } from '@ui/name';
import { closeOutline, play } from 'ionicons/icons';
import { hasThumbnail, MediaLoader } from '../../loading/media-loader';
import { ObjectUrlPipe } from '../../loading/media-pipes';
import { FileKind } from '../../views/file-kind';
import { kindOfFile, previewOf } from '../preparation/chosen-files';
import { ShellMedia } from '../preparation/shell-media';

/** A file that is about to be sent, with its preview and a cross that removes it. */
@Component({
  selector: 'app-file-tile',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [AsyncPipe, FileKind, Icon, KeyLeadsTo, ObjectUrlPipe, Name],
  host: { class: 'vm-attachment' },
  styles: `
    :host {
      flex: none;
    }
    .face,
    img {
      position: absolute;
      inset: 0;
      display: grid;
      place-items: center;
      width: 100%;
      height: 100%;
      border-radius: inherit;
      object-fit: cover;
    }
    img {
      outline: 1px solid var(--vm-line-strong);
      outline-offset: -1px;
    }
    img.page {
      object-position: top;
    }
    .vm-play {
      width: 26px;
      height: 26px;
    }
  `,
  template: `
    <button type="button" class="face" [appName]="name()" (click)="opened.emit()">
      @if (preview() | objectUrl | async; as url) {
        <img alt="" draggable="false" [src]="url" [class.page]="!icon()" />
        @if (isVideo()) {
          <span class="vm-play"><app-icon class="vm-icon--xs" [icon]="icons.play" /></span>
        }
      } @else if (icon(); as icon) {
        <app-icon class="vm-icon--lg" [icon]="icon" />
      } @else {
        <app-file-kind [fileName]="name()" />
      }
    </button>
    <button type="button" class="vm-attachment__remove" appName="Remove" [appKeyLeadsTo]="next()" (click)="removed.emit()">
      <app-icon class="vm-icon--xs" [icon]="icons.remove" />
    </button>
  `,
})
export class FileTile {
  /** A chosen file, or the message whose file an edit keeps. */
  readonly file = input.required<File | RelayJson>();
  readonly opened = output();
  readonly removed = output();
  /** Has the keyboard after a key has removed the file, unless that is left to the text around. */
  readonly next = input<{ focus: () => void }>();

  private readonly loader = inject(MediaLoader);

  private readonly facts = computed(() => {
    const file = this.file();
    if (file instanceof File) return { name: file.name, kind: kindOfFile(file) };
    return { name: contentOf(file).name, kind: file.contentType };
  });
  protected readonly icons = { play, remove: closeOutline };
  protected readonly name = computed(() => this.facts().name || 'Attachment');
  protected readonly icon = computed(() =>
    this.facts().kind === Type.file ? undefined : messageIconOf({ contentType: this.facts().kind }),
  );
  protected readonly isVideo = computed(() => this.facts().kind === Type.video);
  protected readonly preview = computed(() => {
    const file = this.file();
    if (file instanceof File) return previewOf(file);
    return hasThumbnail(file) ? this.loader.thumbnail(file) : null;
  });

  constructor() {
    const shell = inject(ShellMedia);
    // Whoever sends the file needs no answer of the shell any more, and has it stored at once.
    effect(() => {
      const file = this.file();
      if (file instanceof File) void shell.pathOf(file);
    });
  }
}
