import { HttpClient } from '@angular/common/http';
import { inject, Injectable } from '@angular/core';
import { environment } from '@core/environment';
import { LoggerService } from '@core/logging/logger.service';
import { generateMessageOrderId, generateMessageSortingIdForUpdate, type RelayJson } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { DbOperationService } from '@db/db-operation.service';
import { firstValueFrom } from 'rxjs';

const STORAGE_KEY = 'max_sequence_id';
/** The program's start waits for the answer. */
const TIMEOUT_MS = 30_000;

/** Keeps the highest sequence id that this device has seen. Messages sort by it, so every new one takes the next. */
@Injectable({ providedIn: 'root' })
export class MessageOrderingControlService {
  private readonly http = inject(HttpClient);
  private readonly db = inject(DbOperationService);
  private readonly logger = inject(LoggerService);

  private maximum = 0;
  private caughtUp?: Promise<void>;
  private fetching?: Promise<void>;

  constructor() {
    inject(DataShareService).signedOut$.subscribe(() => {
      this.maximum = 0;
      this.caughtUp = undefined;
    });
  }

  get currentMaxSequenceId(): number {
    return (this.maximum ||= Number(localStorage.getItem(STORAGE_KEY)) || 0);
  }

  /** The id for a new message, in the order of the calls. Rejects only when none is known yet and the back end is silent. */
  async getMaxSequenceId(): Promise<number> {
    await this.catchUpWithStore();
    if (this.currentMaxSequenceId === 0) await this.fetchSequence();
    this.setMaxSequenceId(this.currentMaxSequenceId + 1);
    return this.currentMaxSequenceId;
  }

  /** Never lowers the maximum. */
  setMaxSequenceId(sequenceId: number): void {
    if (sequenceId > this.currentMaxSequenceId) this.setMaxSequenceIdByServer(sequenceId);
  }

  setMaxSequenceIdByServer(sequenceId: number): void {
    this.maximum = sequenceId;
    localStorage.setItem(STORAGE_KEY, String(sequenceId));
  }

  /** Adopts the back end's value. When that is lower, the messages above it are moved down to it. Rejects on failure. */
  fetchSequence(): Promise<void> {
    return (this.fetching ??= this.alignWithBackEnd().finally(() => (this.fetching = undefined)));
  }

  /** The key-value store may lag behind the database when the program was killed. */
  private catchUpWithStore(): Promise<void> {
    return (this.caughtUp ??= this.db.messageTable
      .getHighestOrderId()
      .then((orderId) => this.setMaxSequenceId(parseInt(orderId ?? '0', 10))));
  }

  private async alignWithBackEnd(): Promise<void> {
    await this.catchUpWithStore();
    const asked = this.currentMaxSequenceId;
    const url = `${environment.apiBaseUrl}/v2/messaging/sequence?cid=${asked}`;
    const answer = await firstValueFrom(
      this.http.get<{ success?: { sequence_id?: number } } | null>(url, { timeout: TIMEOUT_MS }),
    );
    const sequenceId = answer?.success?.sequence_id;
    if (typeof sequenceId !== 'number') return;
    this.logger.info(`MessageOrderingControlService sequence response: ${sequenceId} for ${asked}`);

    // Compared with what was asked: messages that came while the answer was on its way are rightly above it.
    if (sequenceId >= asked) return this.setMaxSequenceId(sequenceId);
    await this.moveMessagesDownTo(sequenceId);
    this.setMaxSequenceIdByServer(sequenceId);
  }

  private async moveMessagesDownTo(sequenceId: number): Promise<void> {
    let cursor = generateMessageOrderId(sequenceId, 0);
    let page: RelayJson[];
    do {
      page = await this.db.messageTable.getPaginatedMessagesByOrderId(cursor);
      cursor = page.at(-1)?.orderId ?? cursor;
      await Promise.all(page.map((message) => this.moveDown(message, sequenceId)));
    } while (page.length > 0);
  }

  private moveDown(message: RelayJson, sequenceId: number): Promise<unknown> {
    return this.db.messageTable.updateFieldsInMessageDB({
      messageId: message.messageId,
      orderId: generateMessageOrderId(sequenceId, message.createAt),
      // A reaction has no place among the messages, and gets none.
      ...(message.sortingId && { sortingId: generateMessageSortingIdForUpdate(message, sequenceId) }),
    });
  }
}
