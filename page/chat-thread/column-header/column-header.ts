import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { ConversationMenu } from '@message-actions/conversation-menu';
import { Avatar } from '@ui/avatar';
import { IconButton } from '@ui/icon-button';
import { Icon } from '@ui/icon';
import { InfoTickerComponent } from '@ui/info-ticker/info-ticker.component';
import { Name } from '@ui/name';
import { call, chatbubblesOutline, ellipsisVertical, informationCircleOutline, planetOutline, videocam } from 'ionicons/icons';
import { ChatThreadState, ColumnOutputs } from '../core';
import { HeaderCalls } from './header-calls';
import { HeaderItems } from './header-items';

/** The bar that says what a column shows. */
@Component({
  selector: 'app-column-header',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar, Icon, InfoTickerComponent, Name, IconButton],
  providers: [HeaderCalls],
  host: { class: 'second-col-header' },
  template: `
    <h1>
      <button
        type="button"
        class="subject"
        [disabled]="!outputs.offersInformation"
        (click)="outputs.updateUiInfoOnSecondColClickEmit()"
      >
        <app-avatar
          size="md"
          [kind]="state.isGroup() ? 'group' : 'person'"
          [name]="items.fullName()"
          [picture]="items.avatar()"
        />
        <span class="chat-thread-header-label">
          <span class="chat-thread-header-label__name vm-cut" dir="auto" [title]="items.fullName()">
            {{ items.fullName() }}{{ state.isSelfChat() ? ' (You)' : '' }}
          </span>
          <velm-info-ticker [items]="items.infoItems()" [active]="items.infoTickerActive()" />
        </span>
      </button>
    </h1>
    <div class="chat-thread-header-buttons">
      @if (outputs.offersThreadList && state.currentSelectedConversation().isThreadExist) {
        <button
          type="button"
          class="vm-icon-button"
          appName="Thread List"
          (click)="outputs.updateUiInfoOnMessageThreadsClickEmit()"
        >
          <app-icon [icon]="icons.threads" />
          @if (state.unreadCountInThreads() > 0) {
            <i class="unread-in-threads-indicator"></i>
          }
        </button>
      }
      @if (calls.showsAudioCall()) {
        <button
          appIconButton="Start a Call"
          [icon]="icons.call"
          [disabled]="calls.disableCallButton()"
          (click)="calls.onPhoneCallV2(false)"
        ></button>
      }
      @if (calls.showsVideoCall()) {
        <button
          appIconButton="Start a Video Call"
          [icon]="icons.videocam"
          [disabled]="calls.disableCallButton()"
          (click)="calls.onPhoneCallV2(true)"
        ></button>
      }
      @if (calls.showsWorld()) {
        <button appIconButton="Enter World" [icon]="icons.world" (click)="calls.onMetaVerseInit()"></button>
      }
      <button
        #menu
        appIconButton="Menu"
        [icon]="icons.menu"
        aria-haspopup="menu"
        (click)="openConversationMenu(menu.element)"
      ></button>
    </div>
  `,
  styles: `
    :host {
      cursor: default;
    }
    h1 {
      flex: 1;
      min-width: 0;
      margin: 0;
      font: inherit;
    }
    .subject {
      display: flex;
      align-items: center;
      gap: 10px;
      width: 100%;
      border-radius: var(--vm-r-md);
      text-align: start;
    }
    .chat-thread-header-label {
      display: grid;
    }
    .chat-thread-header-label__name {
      justify-self: start;
      max-width: 100%;
    }
    .vm-icon-button {
      position: relative;
    }
  `,
})
export class ColumnHeader {
  protected readonly state = inject(ChatThreadState);
  protected readonly outputs = inject(ColumnOutputs);
  protected readonly items = inject(HeaderItems);
  protected readonly calls = inject(HeaderCalls);
  private readonly conversationMenu = inject(ConversationMenu);

  protected readonly icons = { threads: chatbubblesOutline, call, videocam, world: planetOutline, menu: ellipsisVertical };

  protected openConversationMenu(at: Element): Promise<void> {
    const information = {
      label: this.state.isGroup() ? 'Group info' : 'Contact info',
      icon: informationCircleOutline,
      value: () => this.outputs.updateUiInfoOnSecondColClickEmit(),
    };
    const conversation = this.state.currentSelectedConversation();
    return this.conversationMenu.openWith(
      at,
      conversation,
      this.calls.menuEntries(),
      this.outputs.offersInformation ? [information] : [],
    );
  }
}
