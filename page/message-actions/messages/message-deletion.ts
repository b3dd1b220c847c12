import { inject, Injectable } from '@angular/core';
import { ChatThreadState, isUploadUnfinished } from '@chat-thread/core';
import { LoggerService } from '@core/logging/logger.service';
import type { RelayJson } from '@core/records';
import { UtilityService } from '@core/utility.service';
import { MessageDeletionService } from '@relay/incoming/message-deletion.service';
import { OutgoingMessages } from '@relay/outgoing/outgoing-messages';
import { Overlays, Toasts } from '@ui/overlays';
import { ChatDeleteModalComponent } from '../index';

/** Deletes a message of the column. */
@Injectable()
export class MessageDeletion {
  private readonly state = inject(ChatThreadState);
  private readonly outgoing = inject(OutgoingMessages);
  private readonly deletionService = inject(MessageDeletionService);
  private readonly utilityService = inject(UtilityService);
  private readonly overlays = inject(Overlays);
  private readonly toasts = inject(Toasts);
  private readonly loggerService = inject(LoggerService);

  /** For everyone, after asking. A message that never left this device just goes. */
  async deleteMessage(message: RelayJson): Promise<void> {
    const conversation = this.state.currentSelectedConversation();
    try {
      if (isUploadUnfinished(message)) await this.discard(message);
      else if (await this.showDeleteMessageConfirmationModal()) await this.outgoing.deleteMessage(conversation, message);
    } catch (error) {
      this.loggerService.error(`ChatThread: deleting ${message.messageId} failed`, error);
      this.toasts.presentToast('Could not delete the message');
    }
  }

  private async showDeleteMessageConfirmationModal(): Promise<boolean> {
    const title = 'Are you sure you want to delete this message? ';
    const dialog = this.overlays.open(ChatDeleteModalComponent, {
      id: 'delete-msg-confirmation',
      ariaLabel: title,
      inputs: { title },
    });
    return (await dialog.didDismiss).role === 'Yes';
  }

  private async discard({ messageId }: RelayJson): Promise<void> {
    await this.deletionService.deleteSingleMessage(messageId);
    this.utilityService.singleMessageDelete$.next(messageId);
  }
}
