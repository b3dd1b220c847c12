import { ChangeDetectionStrategy, Component, inject, input, type OnInit, signal, viewChild } from '@angular/core';
import { peopleOutline } from 'ionicons/icons';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { contentOf, type ConversationRecord, type RelayJson } from '@core/records';
import { isOfDeletedMessage } from '@db/db-errors';
import { Drafts } from '@db/drafts';
import { type DirectoryEntry, DirectoryList, PickerKeys } from '@groups';
import { MediaLoader } from '@media';
import { Icon } from '@ui/icon';
import { KeyboardOwner } from '@ui/keyboard';
import { OverlayHandle, Toasts } from '@ui/overlays';
import { SearchField } from '@ui/search-field';
import type { ForwardModalResult, ForwardOperation } from './forward-dialog';
import { ForwardTargets } from './forward-targets';
import { MessageForwardService } from './message-forward.service';

/** Lets the user pick where a message or its file goes, or just a conversation. It stays open when a pick comes to nothing. */
@Component({
  selector: 'forward-modal',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [DirectoryList, Icon, SearchField],
  providers: [ForwardTargets],
  hostDirectives: [PickerKeys],
  host: { class: 'vm-dialog vm-dialog--picker', '[attr.aria-busy]': '!!busyWith()' },
  templateUrl: './forward-modal.component.html',
  styles: '.vm-button--text { padding-inline: var(--vm-4); }',
})
export class ForwardModalComponent implements OnInit {
  readonly operationType = input.required<ForwardOperation>();
  /** None for "select". */
  readonly message = input<RelayJson>();

  protected readonly targets = inject(ForwardTargets);
  protected readonly overlay = inject<OverlayHandle<ForwardModalResult>>(OverlayHandle);
  private readonly messageForwardService = inject(MessageForwardService);
  private readonly conversations = inject(ConversationListModel);
  private readonly loader = inject(MediaLoader);
  private readonly toasts = inject(Toasts);
  private readonly drafts = inject(Drafts);
  private readonly keyboard = inject(KeyboardOwner);

  private readonly searchField = viewChild.required(SearchField);

  protected readonly emptyIcon = peopleOutline;
  /** The id of the conversation whose pick is being carried out. */
  protected readonly busyWith = signal<string | null>(null);

  ngOnInit(): void {
    this.targets.isForWriting.set(this.operationType() !== 'select');
  }

  protected async onConvoClick({ conversation }: DirectoryEntry): Promise<void> {
    if (this.busyWith()) return;
    this.busyWith.set(conversation.id);
    this.searchField().goOn();
    const searchText = this.targets.searchText();
    const result = await this.carryOut(conversation);
    if (result) {
      this.passOnWords(conversation.id, searchText);
      await this.overlay.dismiss(result, this.operationType());
    }
    this.busyWith.set(null);
  }

  /** The chat opens next. What was typed since it was picked is meant for it, and stands behind the search so far. */
  private passOnWords(conversationId: string, searchText: string): void {
    const text = this.targets.searchText();
    this.keyboard.claim();
    if (text === searchText || !text.startsWith(searchText)) return;
    const { msg } = this.drafts.getMsgDraftFromMap(conversationId);
    this.drafts.setDraft(conversationId, { msg: msg + text.slice(searchText.length) });
    this.drafts.replaced$.next(conversationId);
  }

  private async carryOut(conversation: ConversationRecord): Promise<ForwardModalResult | void> {
    const message = this.message();
    if (!message) return { conversation };
    if (!this.messageForwardService.isAllowForwadingMessage(conversation)) {
      return this.toasts.presentToast('You cannot forward to this conversation');
    }
    return this.operationType() === 'share' ? this.share(message, conversation) : this.forward(message, conversation);
  }

  private async forward(message: RelayJson, conversation: ConversationRecord): Promise<ForwardModalResult | void> {
    try {
      await this.messageForwardService.forward([message], this.conversations.getOrBegin(conversation));
      return { conversation };
    } catch (error) {
      if (!isOfDeletedMessage(error)) return this.toasts.presentToast('Forward failed');
      this.toasts.presentToast('Message is no longer available');
      await this.overlay.dismiss();
    }
  }

  private async share(message: RelayJson, conversation: ConversationRecord): Promise<ForwardModalResult | void> {
    const content = await this.loader.content(message);
    if (!content) return this.toasts.presentToast('Could not load the file');
    const { name, type } = contentOf(message);
    return { conversation, file: new File([content], name ?? '', { type: type || content.type }) };
  }
}
