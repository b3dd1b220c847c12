import { inject, Injectable, signal } from '@angular/core';
import type { RelayJson } from '../records';
import { DataShareService } from './data-share.service';

export interface MessageDraft {
  /** Markdown. */
  readonly msg: string;
  readonly files: readonly File[];
  /** Its pictures and films are to be sent as they are. */
  readonly isActualSize: boolean;
  /** The message being edited. */
  readonly edit: RelayJson | null;
  /** The message being answered. */
  readonly replyWindowData: RelayJson | null;
}

const EMPTY: MessageDraft = { msg: '', files: [], isActualSize: false, edit: null, replyWindowData: null };

/** What was written and not sent, by the id of the conversation or thread. Tracked as a signal. */
@Injectable({ providedIn: 'root' })
export class Drafts {
  private readonly messageDraft = signal<ReadonlyMap<string, MessageDraft>>(new Map());

  constructor() {
    const dataShareService = inject(DataShareService);
    dataShareService.signedOut$.subscribe(() => this.messageDraft.set(new Map()));
    dataShareService.leftConversationIds$.subscribe((id) => this.deleteDraftFromMap(id));
  }

  getMsgDraftFromMap(id: string): MessageDraft {
    return this.messageDraft().get(id) ?? EMPTY;
  }

  /** Changes the given pieces and keeps the others. */
  setDraft(id: string, changes: Partial<MessageDraft>): void {
    if (id) this.messageDraft.update((drafts) => new Map(drafts).set(id, { ...(drafts.get(id) ?? EMPTY), ...changes }));
  }

  deleteDraftFromMap(id: string): void {
    this.setDraft(id, EMPTY);
  }
}
