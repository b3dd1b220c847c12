import type { RelayJson } from '@core/records';

/** What a record is to the message stored under its id. */
export type Arrival = 'new' | 'change' | 'repeat' | 'stale';

type Version = Pick<RelayJson, 'modifyAt'> & { sequenceId?: number };

/** Nothing counts as a change that the messages store would refuse, or the screen would show what is not stored. */
export function arrivalOf(record: Version, stored: Version | null): Arrival {
  if (!stored) return 'new';
  const movesUp = !!record.sequenceId && !!stored.sequenceId && record.sequenceId < stored.sequenceId;
  if (record.modifyAt === stored.modifyAt) return movesUp ? 'change' : 'repeat';
  return record.modifyAt > stored.modifyAt || record.modifyAt < 0 ? 'change' : 'stale';
}
