import { inject, Injectable } from '@angular/core';
import { UserService } from '@account/directory/user.service';
import { NoteSender } from '@chat-thread/composer';
import { ChatThreadState, ReadReceipts, shouldDisableMessageInfo } from '@chat-thread/core';
import { ThreadNavigation } from '@chat-thread/navigation';
import { MediaHydration } from '@chat-thread/render';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { constructConversationFromUser } from '@core/conversations/conversation-records';
import { normalizeContentType } from '@core/messages/content-json';
import { MessageContentType, type RelayJson } from '@core/records';
import { ShellBridge } from '@core/shell/shell-bridge';
import { DataShareService } from '@core/state/data-share.service';
import { UserState } from '@core/state/user-state';
import { Drafts } from '@db/drafts';
import { FileDownloadService, MediaViewer, resolvePreviewUrl } from '@media';
import { KeyboardOwner } from '@ui/keyboard';
import { type Anchor, Menus, Overlays } from '@ui/overlays';
import { chatbubbleOutline, personOutline } from 'ionicons/icons';
import { MessageInfoModalComponent } from '@message-actions/dialogs';
import { DragOverlay } from '@message-actions/drag-forward';
import { ForwardDialog } from '@message-actions/forwarding';
import { DragSelection } from './drag/drag-selection';
import { hasFile } from './menu-rules';

/** What a click on a part of a message opens. Links and phone numbers are `MessageText`'s, wherever it stands. */
@Injectable()
export class MessageOpeners {
  private readonly state = inject(ChatThreadState);
  private readonly receipts = inject(ReadReceipts);
  private readonly navigation = inject(ThreadNavigation);
  private readonly hydration = inject(MediaHydration);
  private readonly noteSender = inject(NoteSender);
  private readonly selection = inject(DragSelection);
  private readonly downloads = inject(FileDownloadService);
  private readonly viewer = inject(MediaViewer);
  private readonly userService = inject(UserService);
  private readonly conversations = inject(ConversationListModel);
  private readonly dataShareService = inject(DataShareService);
  private readonly users = inject(UserState);
  private readonly drafts = inject(Drafts);
  private readonly forwardDialog = inject(ForwardDialog);
  private readonly dragOverlay = inject(DragOverlay);
  private readonly shellBridge = inject(ShellBridge);
  private readonly keyboard = inject(KeyboardOwner);
  private readonly overlays = inject(Overlays);
  private readonly menus = inject(Menus);

  /** Words open their thread, links the browser, pictures and videos the viewer, and a saved file its own program. */
  async handleMessagePrimaryAction(message: RelayJson, event: MouseEvent): Promise<void> {
    this.receipts.markAttachmentMessageRead(message);
    const type = normalizeContentType(message.contentType);
    if (type === MessageContentType.text || type === MessageContentType.note) return this.navigation.openReplies(message);
    if (this.viewer.openMessage(message)) return;
    const link = type === MessageContentType.webLink && resolvePreviewUrl(message);
    if (link) return this.shellBridge.openInBrowser(link);

    // A press by key has no pointer position.
    const { x, y, width } = (event.currentTarget as Element).getBoundingClientRect();
    const at = event.detail === 0 ? { x: x + width / 2, y } : event;
    if (!hasFile(message) || (await this.downloads.openDownloadedFile(message))) return;
    const text = this.hydration.isDownloaded(message) ? 'Unable to open file' : 'Download this file to open it';
    const wantsFile = await this.dragOverlay.ask({ mode: 'download', text, at });
    if (wantsFile) this.hydration.downloadFileToDirectory(message);
  }

  async onClickChatMessage({ target }: MouseEvent): Promise<void> {
    const mention = (target as Element).closest<HTMLElement>('[data-mentioneduserid]');
    const userId = mention?.dataset['mentioneduserid'];
    if (mention && userId && !this.users.isCurrentUser(userId)) await this.offerUser(userId, mention);
  }

  /** Nothing opens for somebody who has left the group. */
  async openUserDetailsPopover(userId: string, at: Anchor): Promise<void> {
    if (this.conversations.isUserInGroup(this.state.conversationId(), userId)) await this.offerUser(userId, at);
  }

  openMessageInfo(message: RelayJson): void {
    if (shouldDisableMessageInfo(message, this.state.isOwn(message), this.state.facts())) return;
    this.selection.clearDragForwardMultiSelect();
    this.overlays.open(MessageInfoModalComponent, { ariaLabel: 'Message info', inputs: { message } });
  }

  onAddNoteClick(message?: RelayJson): Promise<void> {
    return this.noteSender.writeNote(message);
  }

  /** Asks where the message is to go, or its file into the composer, and then shows that conversation. */
  async shareMediaFilesHandler(message: RelayJson, operation: 'forward' | 'share'): Promise<void> {
    const picked = await this.forwardDialog.open(operation, message);
    if (!picked) return;
    const { id } = picked.conversation;
    if (picked.file) this.drafts.setDraft(id, { files: [picked.file, ...this.drafts.getMsgDraftFromMap(id).files] });
    if (id === this.state.conversationId()) return;
    this.dataShareService.selectConvoFromShareFileModal$.next(this.conversations.getOrBegin(picked.conversation));
  }

  /** The back end may have to be asked who that is. That comes first: words that follow "Send Message" are for this person alone. */
  private async offerUser(userId: string, at: Anchor): Promise<void> {
    const mayOffer = this.keyboard.claim();
    const person = await this.userService.getUserDetails(await this.userService.getLinkIdFromUserId(userId));
    if (!person || !mayOffer()) return;
    const profile = { label: 'Profile', icon: personOutline, value: 'profile' };
    const chat = { label: 'Send Message', icon: chatbubbleOutline, value: 'chat' };
    const action = await this.menus.choose(at, this.users.isCurrentUser(userId) ? [profile] : [profile, chat]);
    if (!action) return;
    const conversation = this.conversations.getOrBegin(constructConversationFromUser(person));
    if (action === 'profile') this.openUserProfile(conversation);
    else this.dataShareService.sendMessageRequested$.next({ conversation, currentConversationId: this.state.conversationId() });
  }

  private openUserProfile({ id }: Conversation): void {
    this.dataShareService.userProfileRequested$.next({ id, conversationRefId: this.state.conversationId() });
  }
}
