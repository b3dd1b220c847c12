/*
 * Keeps reactions in a store of their own and hands each request to the helpers of `WorkerTable`.
 * Single rows are reached by their id, lists by the ids of the source messages.
 */
import type { ReactionRecord } from '@core/records';
import { TableName } from '../../stores';
import { WorkerTable } from '../worker-table';

export class ReactionTable extends WorkerTable<TableName.reactionDB> {
  constructor() {
    super(TableName.reactionDB, 'ReactionTable');
  }

  /** Stores it under its `reactionId`. The store may refuse a removal: read the row back to know. */
  save(reaction: Omit<ReactionRecord, 'id'>): Promise<ReactionRecord> {
    // A missing reaction is passed on as it is; without the check, reading its `reactionId` would
    // throw here.
    return this.putRow(
      reaction && { ...reaction, id: reaction.reactionId },
      'ReactionTable::Webworker Error occur while saving reaction into db',
    );
  }

  /**
   * Unlike `save`, this sets no `id`: the rows must bring it.
   */
  saveBulk(reactions: readonly ReactionRecord[]): Promise<void> {
    return this.putRows(reactions, 'ReactionTable::Webworker Error occur while saving bulk reaction into db');
  }

  /** Null after a failure. */
  getById(id: string): Promise<ReactionRecord | null | undefined> {
    return this.attempt(
      'get',
      { query: { id } },
      'ReactionTable::Webworker Error occur while getting reaction by id from db',
      null,
    );
  }

  /**
   * The message ids travel as `convIdList`. An empty answer may also mean that the read failed.
   */
  getReactionsBySrcMsgIds(ids: string[]): Promise<ReactionRecord[]> {
    return this.attempt(
      'getReactionsBySrcMsgIds',
      { query: { convIdList: ids } },
      'ReactionTableService: getReactionsBySrcMsgIds error:',
      [],
    );
  }

  /**
   * 0 stands for a failure as well as for nothing deleted.
   */
  deleteReactionsBySrcMsgIds(ids: string[]): Promise<number> {
    const failureText = 'ReactionTableService: deleteReactionsBySrcMsgIds error:';
    return this.attempt('deleteReactionsBySrcMsgIds', { query: { convIdList: ids } }, failureText, 0);
  }
}
