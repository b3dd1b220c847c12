/** Runs in the browser: the real table classes and workers, over a store that grows from one size to the next. */
import '@angular/compiler';
import { createApplication } from '@angular/platform-browser';
import { generateMessageOrderId, type MessageStatusRecord } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { TextSearchService } from '@db/search/text-search.service';
import { messageRange } from '@db/stores';
import { longestHold, median, sideBySide, timed } from '../support/timing';
import { BareStore } from './bare-store';
import { LONG_CONVERSATION, OWN_LINK_ID, sampleMessage, sampleStatuses } from './sample-rows';

const BATCH = 2000;
const TWO_LETTERS = 'te';

const { injector } = await createApplication();
const dataShareService = injector.get(DataShareService);
const users = injector.get(UserState);
const db = injector.get(DbOperationService);
const search = injector.get(TextSearchService);

users.setCurrentUserLinkId(OWN_LINK_ID);
await db.messageStatusTable.bulkPut(sampleStatuses());
const bare = await BareStore.open();
let size = 0;

export async function growTo(messageCount: number): Promise<void> {
  // Drops the search indexes, so that each size pays for building its own.
  dataShareService.signedOut$.next();
  while (size < messageCount) {
    await db.messageTable.bulkPut(Array.from({ length: Math.min(BATCH, messageCount - size) }, () => sampleMessage(++size)));
  }
}

export async function measurePage(place: 'newest' | 'middle') {
  const cursor =
    place === 'newest'
      ? messageRange(LONG_CONVERSATION).upperBound
      : `${LONG_CONVERSATION}_${generateMessageOrderId(size / 2, 0)}`;
  const ours = () => db.messageTable.getPaginatedMessages(LONG_CONVERSATION, cursor);
  const straight = () => bare.pageBelow(LONG_CONVERSATION, cursor);
  assertSame(await ours(), await straight());
  return sideBySide(20, ours, straight);
}

export function measureUnreadCounts() {
  return sideBySide(
    7,
    async () => countByConversation(await db.messageStatusTable.getAllUnreadMsgStatus()),
    async () => countByConversation(await bare.unread(OWN_LINK_ID)),
  );
}

export async function measureSearchBuild() {
  let cost = 0;
  const hold = await longestHold(async () => (cost = await timed(() => search.buildIndexes())));
  return { cost, hold };
}

export async function measureSearch() {
  const costs: number[] = [];
  for (let round = 0; round < 7; round++) costs.push(await timed(() => search.searchMessageByText(TWO_LETTERS)));

  const found = await search.searchMessageByText(TWO_LETTERS);
  const scan = await timed(async () => assertSame(found, (await bare.search(TWO_LETTERS)).slice(0, found.length || 1)));
  return { cost: median(costs), bare: scan };
}

export function measureSave() {
  return inScratchConversation((create) =>
    sideBySide(
      100,
      // One that already has a place would count as a change of a message that has been deleted.
      () => db.messageTable.save({ ...create(1)[0], orderId: undefined }),
      () => bare.put(create(1)),
    ),
  );
}

export function measureBulkSave() {
  return inScratchConversation((create) =>
    sideBySide(
      3,
      () => db.messageTable.bulkPut(create(BATCH)),
      () => bare.put(create(BATCH)),
    ),
  );
}

/** The longest hold of the page's thread over all kinds of work. */
export function measureHold(): Promise<number> {
  return inScratchConversation((create) => {
    const messages = create(BATCH);
    return longestHold(async () => {
      await db.messageTable.bulkPut(messages);
      await db.messageTable.getPaginatedMessages(LONG_CONVERSATION);
      countByConversation(await db.messageStatusTable.getAllUnreadMsgStatus());
      await search.searchMessageByText(TWO_LETTERS);
    });
  });
}

/** Deletes the database while workers read, write and index, and counts what is in it afterwards. */
export async function deleteWhileBusy() {
  bare.close();
  const busy = Array.from({ length: 20 }, () => [
    db.messageTable.bulkPut(Array.from({ length: 500 }, () => sampleMessage(++size))),
    db.signalTable.commit([{ id: crypto.randomUUID(), value: 'key' }]),
    db.messageStatusTable.getAllUnreadMsgStatus(),
    search.searchMessageByText(TWO_LETTERS),
  ]).flat();
  const settled = Promise.allSettled(busy);
  await busy[0];

  let isDeleted = false;
  const cost = await timed(async () => (isDeleted = await db.clearAllTables()));
  await settled;
  return {
    cost,
    isDeleted,
    rowsLeft: (await db.messageTable.getAllMessages()).length + (await db.signalTable.getAllSignalData()).length,
  };
}

/** Leaves the store at its size. */
async function inScratchConversation<Result>(
  work: (create: (count: number) => ReturnType<typeof sampleMessage>[]) => Promise<Result>,
): Promise<Result> {
  const conversationId = crypto.randomUUID();
  let sequenceId = size;
  const result = await work((count) => Array.from({ length: count }, () => sampleMessage(++sequenceId, conversationId)));
  await db.messageTable.deleteMessageByConvRefId(conversationId);
  return result;
}

function countByConversation(rows: MessageStatusRecord[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const { conversationRefId } of rows) counts.set(conversationRefId, (counts.get(conversationRefId) ?? 0) + 1);
  return counts;
}

function assertSame(ours: unknown, straight: unknown): void {
  if (JSON.stringify(ours) !== JSON.stringify(straight)) throw new Error('The two ways did not do the same work.');
}
