import { contentOf, mentionedIds, MessageContentType, type RelayJson, sentMentionName, withMentionNames } from '@core/records';
import type { AppDatabase } from '../worker/app-database';
import { TextIndex } from './text-index';

/** Two letters can match most of a large store; nobody pages further than this. */
export const MOST_HITS = 200;
/** Writers wait while a batch is read. */
const BATCH_SIZE = 1000;
const FORMAT_IN_WORD = /[\p{L}\p{N}](\*+|~~)[\p{L}\p{N}]/u;

export type MessageKind = 'messages' | 'notes';

interface Hit {
  messageId: string;
  createAt: number;
}

/** The indexes of messages and of notes. They only name candidates: what is answered is read from the store. */
export class MessageSearch {
  private readonly indexes = { messages: new TextIndex<Hit>(), notes: new TextIndex<Hit>() };

  private constructor(private readonly db: AppDatabase) {}

  static async build(db: AppDatabase): Promise<MessageSearch> {
    const search = new MessageSearch(db);
    const names = new Map((await db.users.toArray()).map(({ id, fullName }) => [id, fullName]));
    for (let after: string | undefined = ''; after !== undefined;) {
      const batch: RelayJson[] = await db.messages.where('messageId').above(after).limit(BATCH_SIZE).toArray();
      for (const message of batch) search.add(message, names);
      after = batch.at(-1)?.messageId;
    }
    return search;
  }

  /** Takes in the messages as they are stored now. */
  async refresh(messageIds: string[]): Promise<void> {
    const messages = (await this.db.messages.bulkGet(messageIds)).filter((message) => !!message);
    const mentioned = await this.db.users.bulkGet([...new Set(messages.flatMap(({ msg }) => mentionedIds(asText(msg))))]);
    const names = new Map(mentioned.filter((user) => !!user).map(({ id, fullName }) => [id, fullName]));
    for (const message of messages) this.add(message, names);
  }

  /** The newest that match, newest first. Those that were deleted since they were indexed are dropped on the way. */
  async find(kind: MessageKind, text: string): Promise<RelayJson[]> {
    const index = this.indexes[kind];
    const hits = index.find(text).sort((a, b) => b.createAt - a.createAt);
    const found: RelayJson[] = [];
    for (let start = 0; start < hits.length && found.length < MOST_HITS; start += MOST_HITS) {
      const ids = hits.slice(start, start + MOST_HITS).map(({ messageId }) => messageId);
      for (const [place, message] of (await this.db.messages.bulkGet(ids)).entries()) {
        if (message) found.push(message);
        else index.delete(ids[place]);
      }
    }
    return found.slice(0, MOST_HITS);
  }

  private add(message: RelayJson, names: Map<string, string | null>): void {
    const { messageId, contentType } = message;
    if (contentType === MessageContentType.reaction) return;
    const isNote = contentType === MessageContentType.note;
    const text = withMentionNames(
      isNote ? noteText(message) : asText(message.msg),
      (id) => names.get(id) || sentMentionName(message.mentionUsers, id),
    );
    // A deleted note lives on as a message of another kind.
    this.indexes[isNote ? 'messages' : 'notes'].delete(messageId);
    this.indexes[isNote ? 'notes' : 'messages'].set(messageId, withWholeWords(text), {
      messageId,
      createAt: message.createAt || 0,
    });
  }
}

/** Signs of format split a word that is partly bold or struck out. It is found by its parts and as it is read. */
function withWholeWords(text: string): string {
  return FORMAT_IN_WORD.test(text) ? `${text}\n${text.replace(/\*+|~~/g, '')}` : text;
}

function noteText(note: RelayJson): string {
  const { title, details } = contentOf(note);
  return `${asText(title)}\n${asText(details)}`;
}

/** Rows come from peers; one odd row must not end all searching. */
function asText(value: unknown): string {
  return typeof value === 'string' ? value : '';
}
