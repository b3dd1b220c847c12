import type { RelayJson } from '@core/records';

/** What a record is to the message stored under its id. */
export type Arrival = 'new' | 'change' | 'repeat' | 'stale';

const DAY_MS = 24 * 60 * 60_000;

/**
 * A message "from next year" would stay the newest until then. From a day ahead on, its time is that of its arrival; its
 * changes keep their distance to it. A message that this device wrote while its own clock was ahead stays there, and its changes
 * stay above it.
 */
export function withPossibleTimes(record: RelayJson, stored: RelayJson | null, now = Date.now()): RelayJson {
  const { createAt, modifyAt } = record;
  if (Math.max(createAt, modifyAt) <= now + DAY_MS) return record;
  const since = createAt > now + DAY_MS ? (stored?.createAt ?? now) : createAt;
  const isAboveOwn = !!stored && stored.modifyAt > now && modifyAt > stored.modifyAt;
  return { ...record, createAt: since, modifyAt: isAboveOwn ? stored.modifyAt + 1 : Math.min(since + modifyAt - createAt, now) };
}

type Version = Pick<RelayJson, 'modifyAt'> & { sequenceId?: number };

/** Nothing counts as a change that the messages store would refuse, or the screen would show what is not stored. */
export function arrivalOf(record: Version, stored: Version | null): Arrival {
  if (!stored) return 'new';
  const movesUp = !!record.sequenceId && !!stored.sequenceId && record.sequenceId < stored.sequenceId;
  if (record.modifyAt === stored.modifyAt) return movesUp ? 'change' : 'repeat';
  return record.modifyAt > stored.modifyAt || record.modifyAt < 0 ? 'change' : 'stale';
}
