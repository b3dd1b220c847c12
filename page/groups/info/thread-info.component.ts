import { ChangeDetectionStrategy, Component, computed, inject, input, output } from '@angular/core';
import { arrowBackOutline, closeOutline } from 'ionicons/icons';
import { ChatThreadInfoList } from '@core/columns';
import type { Conversation } from '@core/conversations/conversation';
import { ChatDeleteService } from '@message-actions/conversation-menu';
import { IconButton } from '@ui/icon-button';
import { ContactInfoComponent } from './contact-info.component';
import { GroupInfoComponent } from './group-info.component';

/** The information panel of a contact or a group. */
@Component({
  selector: 'thread-info',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [ContactInfoComponent, GroupInfoComponent, IconButton],
  host: { class: 'vm-panel vm-panel--solid', role: 'region', '[attr.aria-label]': 'heading()' },
  template: `
    <header class="vm-dialog__head">
      <button appIconButton="Close" [icon]="closeIcon()" (click)="updateUiInfoOnThirdColClose.emit()"></button>
      <h1 class="vm-dialog__title">{{ heading() }}</h1>
    </header>
    <!-- Another conversation gets a fresh view, without the edits begun for this one. -->
    @for (shown of [currentSelectedConversation()]; track shown.id) {
      @if (shown.isOneToOne()) {
        <app-contact-info class="vm-panel__body vm-scroll" [threadInfo]="shown" (deleteChat)="deleteChat()" />
      } @else {
        <group-info class="vm-panel__body vm-scroll" [threadInfo]="shown" (deleteGroupChat)="deleteChat()" />
      }
    }
  `,
  styles: `
    header {
      flex: none;
      height: var(--chat-column-header-height);
      padding: 0 var(--vm-5);
    }
    .vm-panel__body {
      padding-inline: max(var(--vm-4), (100% - var(--chat-readable-width)) / 2);
      box-shadow: none;
    }
  `,
})
export class ThreadInfoComponent {
  readonly currentSelectedConversation = input.required<Conversation>();
  readonly updateUiInfoOnThirdColClose = output();
  /** The id of the chat that was deleted. */
  readonly closeConversation = output<string>();

  private readonly columns = inject(ChatThreadInfoList);
  private readonly chatDeleteService = inject(ChatDeleteService);

  protected readonly heading = computed(() => (this.currentSelectedConversation().isOneToOne() ? 'Contact info' : 'Group info'));
  protected readonly closeIcon = computed(() => (this.columns.isActivateMultipleThread() ? arrowBackOutline : closeOutline));

  protected async deleteChat(): Promise<void> {
    const conversation = this.currentSelectedConversation();
    if (await this.chatDeleteService.deleteChat(conversation)) this.closeConversation.emit(conversation.id);
  }
}
