/**
 * From a message to the address of one of its files, for `| async`: null while it loads, empty when it can't be had.
 * A pipe loads again whenever its message changes, so hand it `sameFiles(message)`.
 */
import { DestroyRef, inject, linkedSignal, Pipe, type PipeTransform, type Signal } from '@angular/core';
import { addressOf, isUploadUnfinished, MediaType, type RelayJson } from '@core/records';
import { MediaLoader } from './media-loader';

@Pipe({ name: 'attachmentThumb' })
export class AttachmentThumbPipe implements PipeTransform {
  private readonly loader = inject(MediaLoader);
  private readonly url = new ObjectUrl();

  transform(message: RelayJson): Promise<string> {
    return this.url.of(this.loader.thumbnail(message));
  }
}

@Pipe({ name: 'attachment' })
export class AttachmentPipe implements PipeTransform {
  private readonly loader = inject(MediaLoader);
  private readonly url = new ObjectUrl();

  transform(message: RelayJson): Promise<string> {
    return this.url.of(this.loader.drawableContent(message));
  }
}

@Pipe({ name: 'quoteThumb' })
export class QuoteThumbPipe implements PipeTransform {
  private readonly loader = inject(MediaLoader);
  private readonly url = new ObjectUrl();

  transform(reply: RelayJson): Promise<string> {
    return this.url.of(this.loader.quoteThumbnail(reply));
  }
}

/** The same for a file that is at hand, or on its way. */
@Pipe({ name: 'objectUrl' })
export class ObjectUrlPipe implements PipeTransform {
  private readonly url = new ObjectUrl();

  transform(file: Blob | null | Promise<Blob | null>): Promise<string> {
    return this.url.of(Promise.resolve(file));
  }
}

/**
 * The message, changing only when there is something new to load: it names other files, or has lost its error mark.
 * Any other flag, or a new caption, must not restart a player.
 */
export function sameFiles(message: Signal<RelayJson>): Signal<RelayJson> {
  return linkedSignal<RelayJson, RelayJson>({
    source: () => message(),
    computation: (now, before) => {
      if (!before || (before.source.errorOccured && !now.errorOccured)) return now;
      return hasSameFiles(before.source, now) ? before.value : now;
    },
  });
}

function hasSameFiles(a: RelayJson, b: RelayJson): boolean {
  if (a.messageId !== b.messageId) return false;
  // While a file is being prepared it gets its pictures one by one.
  if (isUploadUnfinished(a) && (a.isThumbExists !== b.isThumbExists || a.preparation !== b.preparation)) return false;
  // The end of an upload brings addresses, but for the files that are shown already. After one that failed, an edit is its former version.
  if (isUploadUnfinished(a) && b.uploadStatus === 'completed') return a.replaced?.message.modifyAt !== b.modifyAt;
  if (isUploadUnfinished(a) !== isUploadUnfinished(b)) return false;
  return Object.values(MediaType).every((kind) => addressOf(a, kind) === addressOf(b, kind));
}

/** The one object URL of a binding. It is released with the next one, and with the view. */
class ObjectUrl {
  private wanted?: Promise<Blob | null>;
  private url = '';

  constructor() {
    inject(DestroyRef).onDestroy(() => this.release());
  }

  async of(loading: Promise<Blob | null>): Promise<string> {
    this.release();
    this.wanted = loading;
    const blob = await loading;
    return blob && this.wanted === loading ? (this.url = URL.createObjectURL(blob)) : '';
  }

  private release(): void {
    if (this.url) URL.revokeObjectURL(this.url);
    [this.wanted, this.url] = [undefined, ''];
  }
}
