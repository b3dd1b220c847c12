import { AsyncPipe } from '@angular/common';
import {
  afterRenderEffect,
  ChangeDetectionStrategy,
  Component,
  computed,
  ElementRef,
  inject,
  input,
  linkedSignal,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { getDragForwardPreviewSnippet } from '@core/messages/message-snippet';
import { isUploadUnfinished } from '@core/records';
import { UserState } from '@core/state/user-state';
import { AttachmentThumbPipe, FileKind, sameFiles, UploadProgressStatusUiComponent } from '@media';
import { Avatar } from '@ui/avatar';
import { Icon } from '@ui/icon';
import { play } from 'ionicons/icons';
import { ChatThreadState, ColumnActions, MessageHighlights, type MessageRow, shouldDisableContextMenu } from '../../core';
import { QuickActions } from '../../render';
import { ThreadReplies } from '../thread-view/thread-replies';
import { RailHover } from './rail-hover';
import { tileOf } from './rail-rules';

/** One attachment in the rail, with its quick actions above it. */
@Component({
  selector: 'app-rail-tile',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [AsyncPipe, AttachmentThumbPipe, Avatar, FileKind, Icon, QuickActions, UploadProgressStatusUiComponent],
  host: {
    class: 'attachment-rail__tile-wrapper',
    role: 'listitem',
    '[class.attachment-rail__tile-wrapper--selected]': 'state.dragForwardMultiSelect().has(messageId())',
    '[class.attachment-rail__tile-wrapper--menu-visible]': 'state.dragForwardMultiSelectActive()',
    '(pointerenter)': 'wake()',
    '(focusin)': 'wake()',
    '(click)': 'hover.reset()',
  },
  templateUrl: './rail-tile.html',
  styleUrl: './rail-tile.css',
})
export class RailTile {
  readonly row = input.required<MessageRow>();

  readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  protected readonly state = inject(ChatThreadState);
  protected readonly replies = inject(ThreadReplies);
  protected readonly actions = inject(ColumnActions);
  protected readonly hover = inject(RailHover);
  private readonly users = inject(UserState);
  private readonly quickActions = viewChild(QuickActions);

  protected readonly playIcon = play;
  protected readonly message = computed(() => this.row()());
  readonly messageId = computed(() => this.message().messageId);
  protected readonly files = sameFiles(this.message);
  protected readonly tile = computed(() => tileOf(this.message(), getDragForwardPreviewSnippet(this.message(), this.users)));
  protected readonly sender = computed(() => this.users.getUserFromState(this.message().fromLinkId || this.message().from));
  protected readonly senderName = computed(() => this.users.senderNameOf(this.message()) || 'Unknown');
  protected readonly isUploading = computed(() => isUploadUnfinished(this.message()));
  protected readonly hasQuickActions = computed(() => !shouldDisableContextMenu(this.message(), this.state.facts()));
  protected readonly thumbFailed = linkedSignal({ source: this.files, computation: () => false });
  /** Pixels from the rail's start: the quick actions hang on the rail, since the strip would cut them off. */
  protected readonly centre = signal(0);
  /** A list of at most one, so that each reveal gets a new element and with it a new run of the animation. */
  protected readonly pulses = signal<object[]>([]);

  constructor() {
    const { highlighted } = inject(MessageHighlights);
    afterRenderEffect(() => {
      if (highlighted()?.messageId === this.messageId() && highlighted()?.pulse) untracked(() => this.revealAttachmentInRail());
    });
  }

  /** Brings the tile to the middle of the strip, and lets it pulse. */
  revealAttachmentInRail(): void {
    const strip = this.element.parentElement!;
    strip.scrollLeft = this.element.offsetLeft + (this.element.offsetWidth - strip.clientWidth) / 2;
    this.pulses.set([{}]);
  }

  followStrip(): void {
    const { offsetLeft, offsetWidth, parentElement } = this.element;
    this.centre.set(offsetLeft + offsetWidth / 2 - parentElement!.scrollLeft);
  }

  protected wake(): void {
    this.followStrip();
    this.quickActions()?.isAwake.set(true);
  }

  protected onThreadAttachmentTilePointerEnter(anchor: HTMLElement): void {
    if (!matchMedia('(pointer: coarse)').matches) this.hover.scheduleShow({ messageId: this.messageId(), anchor });
  }

  /** A press in the preview takes the focus too, and must not end it. */
  protected onBlur(item: HTMLElement): void {
    if (!item.ownerDocument.querySelector('.attachment-rail__item:hover, .attachment-rail__preview:hover'))
      this.hover.scheduleHide();
  }

  protected onThreadAttachmentTileContextMenu(event: MouseEvent): void {
    event.preventDefault();
    event.stopPropagation();
    this.hover.reset();
    this.actions.onRightClick(this.message(), event);
  }
}
