import { inject, Injectable } from '@angular/core';
import { coerceToString } from '@core/messages/content-json';
import { isThreadReply, MessageContentType, quoteOf, type RelayJson } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { MessageJumps } from '@core/state/message-jumps';
import { DbOperationService } from '@db/db-operation.service';
import { Toasts } from '@ui/overlays';
import { ChatThreadState, MessageWindow } from '../core';

/** Leads from a message to another that it names, in this column or in that of its own conversation. */
@Injectable()
export class ThreadNavigation {
  private readonly state = inject(ChatThreadState);
  private readonly window = inject(MessageWindow);
  private readonly jumps = inject(MessageJumps);
  private readonly dataShareService = inject(DataShareService);
  private readonly messageTable = inject(DbOperationService).messageTable;
  private readonly toasts = inject(Toasts);

  goToRepliedMessage(reply: RelayJson): Promise<void> {
    return this.goToMessage(coerceToString(quoteOf(reply).sourceMessageId));
  }

  /** Tells the person when this device can't show the message. */
  async goToMessage(messageId: string): Promise<void> {
    const isCurrent = this.state.sameSwitch();
    const target = messageId ? await this.messageTable.getById(messageId) : null;
    if (!isCurrent()) return;
    if (target && this.window.belongsHere(target)) return this.jumps.fetchAndScrollToMessage(target);
    if (!target || !isInMainLine(target)) return this.toasts.presentToast('Message not found');

    const conversation = this.dataShareService.getConvoState(target.conversationRefId);
    if (!conversation) return this.toasts.presentToast('Conversation not found');
    this.jumps.fetchAndScrollToMessage(target);
    this.dataShareService.selectConvoFromShareFileModal$.next(conversation);
  }
}

function isInMainLine(message: RelayJson): boolean {
  return !isThreadReply(message) && message.contentType !== MessageContentType.reaction;
}
