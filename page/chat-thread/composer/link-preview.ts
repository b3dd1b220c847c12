import { effect, inject, Injectable, signal, untracked } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ChatService } from '@account/directory/chat.service';
import { dataURLtoBlob } from '@core/files/data-url';
import { getUpdatedHeightAndWidth } from '@core/files/media-rules';
import { generateImageThumb } from '@core/files/pictures';
import { LoggerService } from '@core/logging/logger.service';
import { contentOf, MessageContentType, type RelayJson, type UrlMetaData } from '@core/records';
import { ShellBridge } from '@core/shell/shell-bridge';
import type { LinkCard } from '@media';
import { getFirstLinkFromMsg, isEmail, webAddressOf } from '@ui/markdown/links';
import { ComposerEditor } from './composer-editor';
import { ComposerState } from './composer-state';

interface ShownCard extends LinkCard {
  /** The message under edit, as long as the card is its own. */
  keptOf?: RelayJson;
}

/** The card of the first link in the composer's text. A message has either this or files. */
@Injectable()
export class LinkPreview {
  private readonly composer = inject(ComposerState);
  private readonly editor = inject(ComposerEditor);
  private readonly chatService = inject(ChatService);
  private readonly isInShell = inject(ShellBridge).isInShell;
  private readonly loggerService = inject(LoggerService);

  readonly card = signal<ShownCard | null>(null);
  readonly fetchingMetaData = signal(false);

  private lastFetchedUrl = '';
  /** Only the answer to the latest request counts. */
  private requestCount = 0;

  constructor() {
    // With its text, a link is taken back.
    this.editor.cleared$.pipe(takeUntilDestroyed()).subscribe(() => this.cancelLinkPreview());
    effect(() => {
      if (this.composer.hasAttachments()) untracked(() => this.cancelLinkPreview());
    });
  }

  /** Looks at the text as it is now. */
  detect(): void {
    if (this.composer.hasAttachments()) return;
    const text = this.editor.getMarkdownFromHtml();
    const address = firstAddressIn(text);
    this.card.set(this.cardFor(text));
    if (!address) this.lastFetchedUrl = '';
    else if (address !== this.lastFetchedUrl && this.isInShell) void this.getUrlMetaData(address);
  }

  /**
   * The card that goes with this text: none when its link took the place of another one a moment ago. Without its link a card
   * stays, unless that was sent already: whoever takes it out of a message takes it back.
   */
  cardFor(text: string): ShownCard | null {
    const [address, sentText] = [firstAddressIn(text), this.composer.draft().edit?.message.msg ?? ''];
    return (address ? address === this.lastFetchedUrl : !firstAddressIn(sentText)) ? this.card() : null;
  }

  cancelLinkPreview(): void {
    this.requestCount++;
    this.lastFetchedUrl = '';
    this.card.set(null);
    this.fetchingMetaData.set(false);
  }

  /** The edit of a link message begins with the card that it has. */
  applyWebLinkEditState(message: RelayJson): void {
    this.cancelLinkPreview();
    const content = contentOf(message);
    if (message.contentType !== MessageContentType.webLink || !content.url) return;
    this.lastFetchedUrl = firstAddressIn(message.msg) ?? content.url;
    this.card.set({ content, picture: null, keptOf: message });
  }

  private async getUrlMetaData(address: string): Promise<void> {
    this.cancelLinkPreview();
    const request = this.requestCount;
    this.lastFetchedUrl = address;
    this.fetchingMetaData.set(true);
    const card = await this.chatService
      .getUrlMetaData(address)
      .then((answer) => answer && cardOf(answer))
      .catch((error: unknown) => this.loggerService.error('ChatThread: the preview of a link could not be fetched', error));
    if (request !== this.requestCount) return;
    this.fetchingMetaData.set(false);
    if (card && address === this.lastFetchedUrl && this.editor.getMarkdownFromHtml()) this.card.set(card);
  }
}

function firstAddressIn(text: string): string | null {
  const link = getFirstLinkFromMsg(text);
  return isEmail(link) ? null : webAddressOf(link);
}

/** A picture that can't be decoded counts as none. */
async function cardOf({ reqUrl, url, title, description = '', mediaType, thumbimageBase64 }: UrlMetaData): Promise<LinkCard> {
  const thumb = thumbimageBase64 ? await generateImageThumb(dataURLtoBlob(thumbimageBase64)).catch(() => null) : null;
  const { width, height } = thumb ?? { width: 500, height: 374 };
  const box = getUpdatedHeightAndWidth(height, width);
  const baseUrl = new URL(url).host;
  const content = {
    url: reqUrl,
    baseUrl,
    name: title || baseUrl,
    description,
    thumbUrl: '',
    hasVideo: mediaType.includes('video'),
    width,
    height,
    aspectRatio: width / height,
    thumbWidth: box.width,
    thumbHeight: box.height,
    duration: 0,
    size: 0,
    uploadAsyncStatus: '',
    uploadPercentage: 0,
  };
  return { content, picture: thumb?.picture ?? null };
}
