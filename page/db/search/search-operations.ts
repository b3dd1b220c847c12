import type { AppDatabase } from '../worker/app-database';
import { GroupSearch, PeopleSearch } from './directory-search';
import { type MessageKind, MessageSearch } from './message-search';

/** The `revision` of the two tables. Their stores are small: an index of them is built anew when it is old. */
export interface Revisions {
  users: number;
  conversations: number;
}

function createSearchOperations(db: AppDatabase) {
  const messages = cached(() => MessageSearch.build(db));
  const people = cached(async () => new PeopleSearch(await db.users.toArray()));
  const groups = cached(async () => new GroupSearch(await db.conversations.toArray()));

  return {
    build: async (revisions: Revisions) =>
      void (await Promise.all([messages(), people(revisions.users), groups(revisions.conversations)])),
    refreshMessages: async (messageIds: string[]) => (await messages()).refresh(messageIds),
    findMessages: async ({ kind, text }: { kind: MessageKind; text: string }) => (await messages()).find(kind, text),
    findGroups: async ({ text, revisions }: { text: string; revisions: Revisions }) =>
      (await groups(revisions.conversations)).find(text),
    findContacts: async ({ text, isGroupContact, revisions }: { text: string; isGroupContact: boolean; revisions: Revisions }) =>
      (await people(revisions.users)).find(text, isGroupContact, await groups(revisions.conversations)),
  };
}

export type SearchOperations = ReturnType<typeof createSearchOperations>;

export type SearchResult<Name extends keyof SearchOperations> = Awaited<ReturnType<SearchOperations[Name]>>;

export interface SearchRequest {
  operation: keyof SearchOperations;
  argument: unknown;
}

/** Requests run side by side: people and groups are found while the messages are still being indexed. */
export function createSearchServer(db: AppDatabase): (request: SearchRequest) => Promise<unknown> {
  const operations = createSearchOperations(db);
  return async ({ operation, argument }) => {
    await db.ensureOpen();
    return operations[operation](argument as never);
  };
}

/** Builds once for each revision; a failed build is not kept. */
function cached<Value>(build: () => Promise<Value>): (revision?: number) => Promise<Value> {
  let last: { revision: number; value: Promise<Value> } | undefined;
  return (revision = 0) => {
    if (last?.revision === revision) return last.value;
    const value = build();
    last = { revision, value };
    value.catch(() => (last = undefined));
    return value;
  };
}
