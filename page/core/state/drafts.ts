import { inject, Injectable, signal } from '@angular/core';
import type { MessageLayout, RelayJson } from '../records';
import { DataShareService } from './data-share.service';

export interface DraftFiles {
  readonly files: readonly File[];
  /** The pictures and films among them are to be sent as they are. */
  readonly isActualSize: boolean;
}

export interface MessageDraft extends DraftFiles {
  /** Markdown. */
  readonly msg: string;
  /** "Note" when text and files are meant as an attachment of the thread. */
  readonly layout?: MessageLayout;
  /** An edit that was left unfinished. The draft itself waits behind it. */
  readonly edit: { message: RelayJson; text: string; replacement: DraftFiles | null } | null;
}

const EMPTY: MessageDraft = { msg: '', files: [], isActualSize: false, layout: undefined, edit: null };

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
