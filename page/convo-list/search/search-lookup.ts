import { inject, Injectable } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import type { RelayJson } from '@core/records';
import { TextSearchService } from '@db/search/text-search.service';
import { DirectoryEntries, type DirectoryEntry } from '@groups';

export type SearchCategory = 'chats' | 'groupContacts' | 'messages' | 'notes';

export interface MessageHit {
  message: RelayJson;
  conversation: Conversation;
}

/** A person or group, or else a message. Its key is unique among all results. */
export type SearchResult = { key: string } & ({ entry: DirectoryEntry; hit?: never } | { entry?: never; hit: MessageHit });

export type SearchResults = Record<SearchCategory, SearchResult[]> & { text: string };

/** Looks for a text in everything that is stored. What would open nothing, its conversation being gone, is left out. */
@Injectable({ providedIn: 'root' })
export class SearchLookup {
  private readonly textSearch = inject(TextSearchService);
  private readonly entries = inject(DirectoryEntries);
  private readonly conversations = inject(ConversationListModel);

  async buildSearchResults(text: string): Promise<SearchResults> {
    const [messages, notes, contacts, groupContacts, groups] = await Promise.all([
      this.textSearch.searchMessageByText(text),
      this.textSearch.searchNotesByText(text),
      this.textSearch.searchContactsByText(text, false),
      this.textSearch.searchContactsByText(text, true),
      this.textSearch.searchGroupsByText(text),
    ]);
    const chats = [
      ...contacts.map((contact) => this.entries.ofPerson(contact)),
      ...groups.flatMap(({ id }) => this.listed(id) ?? []).map((group) => this.entries.ofGroup(group)),
    ];
    return {
      text,
      chats: chats.map(resultOf),
      groupContacts: groupContacts.map((person) => resultOf(this.entries.ofPerson(person, person.groupNames))),
      messages: this.hitsOf('message', messages),
      notes: this.hitsOf('note', notes),
    };
  }

  private hitsOf(kind: string, messages: RelayJson[]): SearchResult[] {
    return messages.flatMap((message) => {
      const conversation = this.listed(message.conversationRefId);
      return conversation ? { key: `${kind}:${message.messageId}`, hit: { message, conversation } } : [];
    });
  }

  private listed(id: string): Conversation | undefined {
    const conversation = this.conversations.getConversationById(id);
    return conversation?.deleted ? undefined : conversation;
  }
}

function resultOf(entry: DirectoryEntry): SearchResult {
  return { key: `chat:${entry.conversation.id}`, entry };
}
