import { ChangeDetectionStrategy, Component, inject, input, type OnChanges } from '@angular/core';
import { outputFromObservable } from '@angular/core/rxjs-interop';
import type { Conversation } from '@core/conversations/conversation';
import type { RelayJson } from '@core/records';
import { ThemeService } from '@core/theme/theme.service';
import { DragLayer, DropTargets, MessageActions } from '@message-actions/messages';
import { Wallpaper } from '@ui/tone-overlay/wallpaper';
import { COLUMN_FEATURES } from './column-features';
import { AnnouncementStrip } from './column-header/announcement-strip';
import { ColumnHeader } from './column-header/column-header';
import { ColumnStrip } from './column-header/column-strip';
import { HeaderItems } from './column-header/header-items';
import { ThreadHeader } from './column-header/thread-header';
import { UnreadThreadsChip } from './column-header/unread-threads-chip';
import { ColumnKeys } from './column-keys';
import { ColumnLifecycle } from './column-lifecycle';
import { Composer, ComposerEditor, FileDropZone } from './composer';
import { ChatThreadState, ColumnActions, ColumnOutputs, LatestMessages, type ThreadShell, UnreadDivider } from './core';
import { ColumnPreferences, OpeningScroll, ThreadView } from './navigation';
import { LatestButton, MessageList } from './render';

/** A chat column. This is only its front: what it does lives in `COLUMN_FEATURES`, and their order in `ColumnLifecycle`. */
@Component({
  selector: 'chat-thread',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [
    AnnouncementStrip,
    ColumnHeader,
    ColumnStrip,
    Composer,
    DragLayer,
    FileDropZone,
    LatestButton,
    MessageList,
    ThreadHeader,
    ThreadView,
    UnreadThreadsChip,
    Wallpaper,
  ],
  providers: [COLUMN_FEATURES, ColumnLifecycle, ColumnKeys, { provide: ColumnActions, useExisting: MessageActions }],
  host: {
    '[attr.data-conversation-id]': 'state.conversationId()',
    '[class.is-selecting]': 'state.dragForwardMultiSelectActive()',
    '[class.is-dragged-over]': 'dropTargets.isPointedAt()',
  },
  templateUrl: './chat-thread.component.html',
  styleUrl: './chat-thread.component.css',
})
export class ChatThreadComponent implements OnChanges {
  protected readonly state = inject(ChatThreadState);
  protected readonly outputs = inject(ColumnOutputs);
  protected readonly unread = inject(UnreadDivider);
  protected readonly headerItems = inject(HeaderItems);
  protected readonly preferences = inject(ColumnPreferences);
  protected readonly latest = inject(LatestMessages);
  protected readonly opening = inject(OpeningScroll);
  protected readonly editor = inject(ComposerEditor);
  protected readonly dropTargets = inject(DropTargets);
  protected readonly themeService = inject(ThemeService);
  private readonly lifecycle = inject(ColumnLifecycle);

  readonly currentSelectedConversation = input.required<Conversation>();
  /** A `ChatType`, followed by whatever makes it unique on the page. */
  readonly chatType = input.required<string>();
  readonly currentThreadRootMessage = input<RelayJson | null>(null);
  readonly threadShell = input<ThreadShell | null>(null);
  /** The page shows this conversation's threads beside the column. */
  readonly threadColumnIsInVisible = input(false);

  /** The person wants the conversation's information. The header offers it only to a host that listens. */
  readonly updateUiInfoOnSecondColClick = outputFromObservable(this.outputs.informationRequested$);
  /** The same for the list of its threads. */
  readonly updateUiInfoOnMessageThreadsClick = outputFromObservable(this.outputs.threadListRequested$);
  /** The person wants a thread; the host decides where it opens. */
  readonly updateUiInfoOnMessageRepliesClick = outputFromObservable(this.outputs.threadRequested$);
  /** A thread that is no column asks the window or panel around it to close. */
  readonly updateUiInfoOnThirdColClose = outputFromObservable(this.outputs.closeRequested$);

  constructor() {
    inject(ColumnKeys);
  }

  /** Not an effect: the state must stand before any feature's effect or any view reads it. */
  ngOnChanges(): void {
    this.state.threadShell.set(this.threadShell());
    void this.lifecycle.switchTo(this.currentSelectedConversation(), this.currentThreadRootMessage(), this.chatType().trim());
    this.state.threadColumnIsInVisible.set(this.threadColumnIsInVisible());
  }
}
