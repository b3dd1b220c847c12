import { inject, Injectable } from '@angular/core';
import type { RecentDeletionsRecord } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';

const MAX_MESSAGES = 500;

/**
 * Who deleted which messages lately. A deleted message leaves no row, so without this a copy that comes twice, or
 * after its own deletion, would bring it back.
 */
@Injectable({ providedIn: 'root' })
export class RecentDeletions {
  private readonly db = inject(DbOperationService);
  private deleters = new Map<string, string[]>();

  /** Call it before anything is taken in. */
  async load(): Promise<void> {
    this.deleters = new Map(await this.db.versionTable.getRecentDeletions());
  }

  /** Counts at once. Answers what is to be stored in one step with the deletion. */
  remember(messageId: string, linkId: string): RecentDeletionsRecord {
    this.deleters.set(messageId, [...new Set([...this.deletersOf(messageId), linkId])]);
    if (this.deleters.size > MAX_MESSAGES) this.deleters.delete(this.deleters.keys().next().value!);
    return { id: 'recentDeletions', deleters: [...this.deleters] };
  }

  /** Link ids. Whether one of them had the right shows only once the message is there. */
  deletersOf(messageId: string): string[] {
    return this.deleters.get(messageId) ?? [];
  }
}
