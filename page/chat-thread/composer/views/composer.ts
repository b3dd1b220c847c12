import { ChangeDetectionStrategy, Component, computed, effect, type ElementRef, inject, viewChild } from '@angular/core';
import { FormatBar } from '@ui/editor/format-bar';
import { MentionList } from '@ui/editor/mention-list';
import { Icon } from '@ui/icon';
import { Name } from '@ui/name';
import { attachOutline, send } from 'ionicons/icons';
import { ChatThreadState, elementId, Presence } from '../../core';
import { ComposerAttachments } from '../composer-attachments';
import { ComposerEditor } from '../composer-editor';
import { ComposerSession } from '../composer-session';
import { ComposerState } from '../composer-state';
import { LinkPreview } from '../link-preview';
import { MessageSender } from '../message-sender';
import { ComposerBanner } from './composer-banner';
import { ComposerFiles } from './composer-files';
import { ComposerLink } from './composer-link';
import { ComposerNotices } from './composer-notices';
import { EmojiButton } from './emoji-button';
import { MediaButtonList } from './media-button-list';
import { ReplyingComponent } from './replying.component';

/** The foot of a column: who is typing, and the place to write or the reason why there is none. */
@Component({
  selector: 'app-composer',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [
    ComposerBanner,
    ComposerFiles,
    ComposerLink,
    ComposerNotices,
    EmojiButton,
    FormatBar,
    Icon,
    MediaButtonList,
    MentionList,
    ReplyingComponent,
    Name,
  ],
  host: {
    class: 'vm-composer',
    '[inert]': 'composer.isSuspended()',
    '[attr.aria-disabled]': 'composer.isSuspended() || null',
    '[id]': 'idOf("footer-wrapper")',
    '(keydown.escape)': 'onEscape($event)',
  },
  templateUrl: './composer.html',
  styleUrl: './composer.css',
})
export class Composer {
  private readonly state = inject(ChatThreadState);
  private readonly presence = inject(Presence);
  protected readonly editor = inject(ComposerEditor);
  protected readonly composer = inject(ComposerState);
  private readonly attachments = inject(ComposerAttachments);
  protected readonly linkPreview = inject(LinkPreview);
  protected readonly session = inject(ComposerSession);
  protected readonly sender = inject(MessageSender);

  private readonly mount = viewChild.required<ElementRef<HTMLElement>>('mount');
  protected readonly sendIcon = send;
  protected readonly attachIcon = attachOutline;
  protected readonly typingName = computed(() => {
    if (!this.presence.typingName() || this.state.isBlocked() || this.state.hasLeftGroup()) return '';
    return this.state.isGroup() ? this.presence.typingName() : this.state.currentSelectedConversation().fullName;
  });

  constructor() {
    effect(() => this.mount().nativeElement.append(this.editor.element));
  }

  /** The files that were meant for a reply or an attachment go with it, unless only the quote is taken out. */
  protected onReplyClose({ keepsFiles } = { keepsFiles: false }): void {
    if (!keepsFiles) this.attachments.clearComposerAttachments();
    this.session.closeReplyUI();
  }

  /** One press does one thing: the list of mentions comes before a reply or an edit, and the page after it. */
  protected onEscape(event: Event): void {
    if (event.defaultPrevented || !(this.composer.replyWindowData() || this.composer.mediaAttachmentLayout())) return;
    event.preventDefault();
    this.session.closeReplyUI();
  }

  protected idOf(prefix: string): string {
    return elementId(prefix, this.state.chatType());
  }
}
