import { Injectable } from '@angular/core';
import { tryParse } from '@core/records';

const STORAGE_KEY = 'recent_deletions';
const MAX_MESSAGES = 500;

/**
 * Who deleted which messages lately. A deleted message leaves no row, so without this a copy that comes twice, or
 * after its own deletion, would bring it back.
 */
@Injectable({ providedIn: 'root' })
export class RecentDeletions {
  private readonly deleters = new Map(storedEntries());

  remember(messageId: string, linkId: string): void {
    this.deleters.set(messageId, [...new Set([...this.deletersOf(messageId), linkId])]);
    if (this.deleters.size > MAX_MESSAGES) this.deleters.delete(this.deleters.keys().next().value!);
    localStorage.setItem(STORAGE_KEY, JSON.stringify([...this.deleters]));
  }

  /** Link ids. Whether one of them had the right shows only once the message is there. */
  deletersOf(messageId: string): string[] {
    return this.deleters.get(messageId) ?? [];
  }
}

function storedEntries(): [string, string[]][] {
  const { value } = tryParse(localStorage.getItem(STORAGE_KEY));
  return Array.isArray(value) ? (value as [string, string[]][]) : [];
}
