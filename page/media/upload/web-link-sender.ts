import { inject, Injectable } from '@angular/core';
import { createAttachmentSecret } from '@core/files/attachment-cipher';
import { LoggerService } from '@core/logging/logger.service';
import { coerceToString } from '@core/messages/content-json';
import { contentOf, MediaType, type MessageContent, MessageContentType, quoteOf, QuoteType, type RelayJson } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { MessageOrderingControlService } from '@relay/connection/message-ordering-control.service';
import { type DraftOptions, OutgoingMessages } from '@relay/outgoing/outgoing-messages';
import type { Addressee } from '@relay/outgoing/publication-rules';
import { AttachmentRows } from './attachment-rows';
import { type UploadAddress, UploadAddresses } from './upload-addresses';
import { UploadQueue } from './upload-queue';

/** What a link message shows of its page. */
export interface LinkCard {
  content: MessageContent;
  picture: Blob | null;
}

/** Sends a text with the card of its link. The card's picture travels as the message's encrypted thumbnail. */
@Injectable({ providedIn: 'root' })
export class WebLinkSender {
  private readonly queue = inject(UploadQueue);
  private readonly rows = inject(AttachmentRows);
  private readonly addresses = inject(UploadAddresses);
  private readonly outgoing = inject(OutgoingMessages);
  private readonly ordering = inject(MessageOrderingControlService);
  private readonly db = inject(DbOperationService);
  private readonly loggerService = inject(LoggerService);

  /** Resolves once the bubble is stored, and rejects when it can't be. */
  async send(conversation: Addressee, text: string, { content, picture }: LinkCard, options: DraftOptions = {}): Promise<void> {
    const draft = await this.outgoing.draft(conversation, text, options);
    const record: RelayJson = { ...draft, contentType: MessageContentType.webLink, contentJson: content };
    const keepsPicture = !picture && draft.contentType === MessageContentType.webLink && linkOf(draft) === linkOf(record);
    if (keepsPicture) await this.outgoing.send(record, conversation);
    else await this.start(record, () => this.rows.begin({ ...record, uploadStatus: 'inProgress' }, picture, null));
  }

  /** A new message moves to the end of its conversation; an edit keeps its place. */
  async retryWeblinkUpload(message: RelayJson): Promise<void> {
    if (this.queue.isUnderWay(message.messageId)) return;
    await this.start(message, () => this.renew(message)).catch((error: unknown) =>
      this.loggerService.error(`WebLinkSender: ${message.messageId} could not be sent again`, error),
    );
  }

  private start({ messageId }: RelayJson, begin: () => Promise<RelayJson>): Promise<void> {
    return this.queue.start({ messageId, begin, isQueued: false, transfer: (row, signal) => this.transfer(row, signal) });
  }

  private async renew(message: RelayJson): Promise<RelayJson> {
    const { messageTable } = this.db;
    const waiting: RelayJson = { ...message, uploadStatus: 'inProgress' };
    if (quoteOf(message).quoteType === QuoteType.edited) return messageTable.save(waiting);
    const [sequenceId, now] = [await this.ordering.getMaxSequenceId(), Date.now()];
    // The store never raises the sequence id of a row that it has.
    await messageTable.deleteMessageById(message.messageId);
    return messageTable.save({ ...waiting, sequenceId, createAt: now, modifyAt: now, orderId: undefined });
  }

  private async transfer(row: RelayJson, signal: AbortSignal): Promise<Partial<RelayJson>> {
    const [picture, quoted] = await Promise.all([
      this.rows.read(row, MediaType.thumb),
      this.rows.read(row, MediaType.quoteThumb),
    ]);
    if (!picture && !quoted) return {};
    const secret = createAttachmentSecret();
    /** Without an address the send fails; a picture that doesn't get there is left out. */
    const upload = async (file: Blob, fileName: string): Promise<UploadAddress | null> => {
      const address = await this.addresses.getWebLinkThumbUploadUrls(fileName, row);
      try {
        await this.addresses.upload(address, file, secret, signal);
        return address;
      } catch (error) {
        this.loggerService.warn(`WebLinkSender: ${row.messageId} goes without one of its pictures`, error);
        return null;
      }
    };
    const thumb = picture && (await upload(picture, `${Date.now()}_web_link_thumb.jpg`));
    const quoteThumb = quoted && (await upload(quoted, `${crypto.randomUUID()}.jpeg`));
    return {
      ...secret,
      thumbUrls: thumb ? [thumb.readUrl] : [],
      thumbRemoteFileIds: [thumb, quoteThumb].flatMap((address) => address?.fileId ?? []),
      quoteThumbUrl: quoteThumb?.readUrl ?? '',
    };
  }
}

function linkOf(message: RelayJson): string {
  return coerceToString(contentOf(message).url).trim().toLowerCase();
}
