import { inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { merge } from 'rxjs';
import { LoggerService } from '@core/logging/logger.service';
import type { ConversationRow, RelayJson } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { DbPlatform } from '../channel/db-platform';
import { DbWorker } from '../channel/db-worker';
import { WorkerChannel } from '../channel/worker-channel';
import { DatabaseDeletedError } from '../db-errors';
import { DbOperationService } from '../db-operation.service';
import type { ContactHit } from './directory-search';
import type { MessageKind } from './message-search';
import type { Revisions, SearchOperations, SearchRequest, SearchResult } from './search-operations';

/** Written messages are indexed before the next search, or when this many wait. */
const MOST_WAITING_CHANGES = 500;

/**
 * Finds what is stored by the beginnings of its words. The indexes lie in a worker of their own; they follow the tables and go
 * with the account. A failure is logged and passed on.
 */
@Injectable({ providedIn: 'root' })
export class TextSearchService {
  private readonly loggerService = inject(LoggerService);
  private readonly dbOperationService = inject(DbOperationService);
  private readonly platform = inject(DbPlatform);
  private readonly channel = new WorkerChannel<SearchRequest>(() => this.platform.startSearchWorker());

  private readonly changedIds = new Set<string>();
  private lastRefresh: Promise<void> = Promise.resolve();

  constructor() {
    this.dbOperationService.messageTable
      .onMessageSearchIndexChanges()
      .pipe(takeUntilDestroyed())
      .subscribe(({ messageId }) => this.noteChange(messageId));
    merge(inject(DataShareService).signedOut$, inject(DbWorker).stopped$)
      .pipe(takeUntilDestroyed())
      .subscribe(() => this.dropIndexes());
  }

  /** Builds ahead what the first search would otherwise wait for. Never fails: that search then tries again. */
  buildIndexes(): Promise<void> {
    return this.send('build', this.revisions).catch(() => undefined);
  }

  /** The 200 newest at most, newest first. */
  searchMessageByText(text: string): Promise<RelayJson[]> {
    return this.findMessages('messages', text);
  }

  /** By title and details; the 200 newest at most, newest first. */
  searchNotesByText(text: string): Promise<RelayJson[]> {
    return this.findMessages('notes', text);
  }

  /** The people of the address book, or else all others; in the order of their names. */
  searchContactsByText(text: string, isGroupContact: boolean): Promise<ContactHit[]> {
    return this.send('findContacts', { text, isGroupContact, revisions: this.revisions });
  }

  searchGroupsByText(text: string): Promise<ConversationRow[]> {
    return this.send('findGroups', { text, revisions: this.revisions });
  }

  private get revisions(): Revisions {
    return {
      users: this.dbOperationService.userTable.revision,
      conversations: this.dbOperationService.conversationTable.revision,
    };
  }

  private async findMessages(kind: MessageKind, text: string): Promise<RelayJson[]> {
    await this.indexChanges();
    return this.send('findMessages', { kind, text });
  }

  private noteChange(messageId: string): void {
    // Indexes that are yet to be built will find it in the store.
    if (!this.channel.isRunning) return;
    this.changedIds.add(messageId);
    if (this.changedIds.size >= MOST_WAITING_CHANGES) void this.indexChanges();
  }

  private indexChanges(): Promise<void> {
    if (this.changedIds.size === 0) return this.lastRefresh;
    // Indexes that have missed a change are no good; the next search builds new ones.
    this.lastRefresh = this.send('refreshMessages', [...this.changedIds]).catch((error: unknown) => {
      if (!(error instanceof DatabaseDeletedError)) this.dropIndexes();
    });
    this.changedIds.clear();
    return this.lastRefresh;
  }

  private dropIndexes(): void {
    this.changedIds.clear();
    this.channel.stop(new DatabaseDeletedError());
  }

  private async send<Name extends keyof SearchOperations>(
    operation: Name,
    argument: Parameters<SearchOperations[Name]>[0],
  ): Promise<SearchResult<Name>> {
    try {
      return (await this.channel.send({ operation, argument })) as SearchResult<Name>;
    } catch (error) {
      this.loggerService.error(`TextSearchService: ${operation} failed`, error);
      throw error;
    }
  }
}
