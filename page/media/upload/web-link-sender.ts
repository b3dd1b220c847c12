import { inject, Injectable } from '@angular/core';
import { createAttachmentSecret } from '@core/files/attachment-cipher';
import { LoggerService } from '@core/logging/logger.service';
import { contentOf, MediaType, type MessageContent, MessageContentType, type RelayJson } from '@core/records';
import { type DraftOptions, OutgoingMessages } from '@relay/outgoing/outgoing-messages';
import type { Addressee } from '@relay/connection/publication-rules';
import { AttachmentRows } from './attachment-rows';
import { type UploadAddress, UploadAddresses } from './upload-addresses';
import { type Transfer, UploadQueue } from './upload-queue';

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
  private readonly loggerService = inject(LoggerService);

  /** Resolves once the bubble is stored, and rejects when it can't be. */
  async send(conversation: Addressee, text: string, { content, picture }: LinkCard, options: DraftOptions = {}): Promise<void> {
    const draft = await this.outgoing.draft(conversation, text, options);
    const record: RelayJson = { ...draft, contentType: MessageContentType.webLink, contentJson: content };
    const keepsPicture = !picture && draft.contentType === MessageContentType.webLink && linkOf(draft) === linkOf(record);
    const { draftId } = options;
    if (keepsPicture) return void (await this.outgoing.send([record], conversation, { draftId }));
    const waiting = await this.rows.waiting({ ...record, uploadStatus: 'inProgress' }, { thumbnail: picture, content: null });
    const [row] = await this.outgoing.send([waiting.record], conversation, { files: waiting.files, draftId });
    this.start(row);
  }

  async retryWeblinkUpload(message: RelayJson): Promise<void> {
    // The table logs a failed write, and the bubble goes on offering the retry.
    const row = await this.rows.renew(message, 'inProgress').catch(() => null);
    if (row) this.start(row);
  }

  start(row: RelayJson): void {
    this.queue.start(row, { isQueued: false, prepare: () => this.prepare(row) });
  }

  private async prepare(row: RelayJson): Promise<Transfer> {
    const [picture, quoted] = await Promise.all([
      this.rows.read(row, MediaType.thumb),
      this.rows.read(row, MediaType.quoteThumb),
    ]);
    return { bytes: 0, run: (signal) => this.transfer(row, picture, quoted, signal) };
  }

  private async transfer(
    row: RelayJson,
    picture: Blob | null,
    quoted: Blob | null,
    signal: AbortSignal,
  ): Promise<Partial<RelayJson>> {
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
  return (contentOf(message).url ?? '').trim().toLowerCase();
}
