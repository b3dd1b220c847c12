import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { ShellBridge } from '@core/shell/shell-bridge';
import { UserState } from '@core/state/user-state';
import { getClockTime, getWeekDateFromEpochTime } from '@core/utils/dates';
import { isValidUrl } from '@core/utils/text-patterns';
import { Avatar } from '@ui/avatar';
import { IconButton } from '@ui/icon-button';
import { Icon } from '@ui/icon';
import { webAddressOf } from '@ui/markdown/links';
import { OverlayHandle, Overlays } from '@ui/overlays';
import { Tooltip } from '@ui/tooltip';
import { closeOutline, downloadOutline, openOutline, settingsOutline } from 'ionicons/icons';
import { FileDownloadService } from '../downloads/file-download.service';
import type { ImagePreviewInput } from './image-preview-input';
import { openYoutubeSettings } from './youtube/youtube-settings';

/** Who sent what the viewer shows and when, and the viewer's buttons. Its content stands before the buttons. */
@Component({
  selector: 'app-preview-header',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar, Icon, Tooltip, IconButton],
  host: { class: 'second-col-header' },
  styles: `
    :host {
      padding-top: 0;
      background: none;
      cursor: default;
    }
    .chat-thread-header-buttons {
      margin-inline-start: auto;
    }
  `,
  template: `
    @if (user(); as user) {
      <app-avatar size="md" [name]="user.name" [picture]="user.photo" />
      <div class="chat-thread-header-label">
        <div class="chat-thread-header-label__name vm-cut" dir="auto">{{ user.fullName }}</div>
        <div class="vm-ticker">{{ user.time }}</div>
      </div>
    }
    <div class="chat-thread-header-buttons">
      <ng-content />
      @if (preview().youtubeUrl; as link) {
        <button appIconButton="Open in browser" [icon]="icons.open" (click)="openYoutubeExternally(link)"></button>
        <button
          #settings
          type="button"
          class="vm-icon-button"
          aria-label="YouTube preview settings"
          aria-haspopup="dialog"
          appTooltip="Settings"
          (click)="openSettings(settings)"
        >
          <app-icon [icon]="icons.settings" />
        </button>
      } @else if (preview().msg; as message) {
        <button
          appIconButton="Download"
          [icon]="icons.download"
          [disabled]="message.uploadStatus === 'pending'"
          (click)="downloads.downloadFileToDirectory(message)"
        ></button>
      }
      <button appIconButton="Close" [icon]="icons.close" (click)="handle.dismiss()"></button>
    </div>
  `,
})
export class PreviewHeader {
  readonly preview = input.required<ImagePreviewInput>();

  protected readonly handle = inject(OverlayHandle);
  protected readonly downloads = inject(FileDownloadService);
  private readonly users = inject(UserState);
  private readonly conversations = inject(ConversationListModel);
  private readonly shellBridge = inject(ShellBridge);
  private readonly overlays = inject(Overlays);

  protected readonly icons = { open: openOutline, settings: settingsOutline, download: downloadOutline, close: closeOutline };
  protected readonly user = computed(() => {
    const { msg } = this.preview();
    if (!msg) return null;
    const sender = this.users.getUserFromState(msg.fromLinkId || msg.from);
    const conversation = this.conversations.getConversationById(msg.conversationRefId);
    const name = this.users.senderNameOf(msg);
    const shownName = this.users.isMe(msg) ? 'You' : name;
    return {
      name,
      photo: sender?.photo,
      fullName: conversation?.type === 'group' ? `${shownName} @ ${conversation.fullName}` : shownName,
      time: `${getWeekDateFromEpochTime(msg.createAt)} at ${getClockTime(msg.createAt)}`,
    };
  });

  protected openYoutubeExternally(link: string): void {
    const address = webAddressOf(link.trim());
    if (address && isValidUrl(address)) this.shellBridge.openInBrowser(address);
  }

  protected openSettings(at: Element): void {
    openYoutubeSettings(this.overlays, at);
  }
}
