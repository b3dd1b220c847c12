import { inject, Injectable } from '@angular/core';
import { dataURLtoBlob } from '@core/files/data-url';
import { FILE_PIECE_BYTES, type MediaCompressionAnswer } from '@core/records';
import { ShellBridge } from '@core/shell/shell-bridge';

interface Asked<Answer> {
  resolve(answer: Answer): void;
  reject(error: Error): void;
}

/** Has the shell convert and read files. They come over in pieces, so that a large one never lies in memory whole. */
@Injectable({ providedIn: 'root' })
export class ShellMedia {
  private readonly bridge = inject(ShellBridge).bridge;

  /** By the id that the shell gives back with its answer. */
  private readonly conversions = new Map<string, Asked<MediaCompressionAnswer>>();
  private readonly reads = new Map<string, Asked<string>>();
  private readonly paths = new WeakMap<File, Promise<string>>();

  constructor() {
    const { bridge, conversions, reads } = this;
    const unreadable = () => new Error('The shell could not read the file');
    bridge.on('compression:complete', (_, answer) => conversions.get(answer.messageId)?.resolve(answer));
    bridge.on('compression:error', (_, { messageId }) => conversions.get(messageId)?.reject(unreadable()));
    bridge.on('file-read-complete', (_, { messageId, data }) => reads.get(messageId)?.resolve(data));
    bridge.on('file-read-error', (_, { messageId }) => reads.get(messageId)?.reject(unreadable()));
  }

  /** Empty for a file that doesn't lie on the disk, and outside the shell. */
  pathOf(file: File): Promise<string> {
    const path = this.paths.get(file) ?? this.bridge.getPathForFile(file).catch(() => '');
    this.paths.set(file, path);
    return path;
  }

  /** A picture comes back in a form that a page can show, a film smaller. Null for a large file that the shell leaves as it is. */
  async compress(
    kind: 'image' | 'video',
    { name, type, path: filePath }: { name: string; type: string; path: string },
    signal: AbortSignal,
  ): Promise<File | null> {
    const { data, largeFilePath, fileName, mimeType } = await ask(this.conversions, (messageId) => {
      this.bridge.send(`${kind}:compress`, { messageId, filePath, fileName: name, mimeType: type });
      signal.addEventListener('abort', () => this.cancel(messageId));
    });
    signal.throwIfAborted();
    if (largeFilePath === filePath) return null;
    return new File([largeFilePath ? await this.read(largeFilePath, signal) : dataURLtoBlob(data)], fileName, { type: mimeType });
  }

  async read(filePath: string, signal: AbortSignal): Promise<Blob> {
    const pieces: Blob[] = [];
    do {
      signal.throwIfAborted();
      const request = { filePath, offset: pieces.length * FILE_PIECE_BYTES };
      const address = await ask(this.reads, (messageId) => this.bridge.send('file-read', { ...request, messageId }));
      pieces.push(await (await fetch(address, { signal })).blob());
    } while (pieces.at(-1)!.size === FILE_PIECE_BYTES);
    return new Blob(pieces);
  }

  private cancel(messageId: string): void {
    const conversion = this.conversions.get(messageId);
    if (!conversion) return;
    this.bridge.send('compression:cancel', { messageId });
    conversion.reject(new Error('The conversion was cancelled'));
  }
}

function ask<Answer>(asked: Map<string, Asked<Answer>>, send: (id: string) => void): Promise<Answer> {
  const id = crypto.randomUUID();
  return new Promise<Answer>((resolve, reject) => {
    asked.set(id, { resolve, reject });
    send(id);
  }).finally(() => asked.delete(id));
}
