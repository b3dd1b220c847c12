/** Turns conversations and threads into the rows of the sidebar. */
import { Conversation } from '@core/conversations/conversation';
import type { TeamRecord } from '@core/records';
import { sortedBy } from '@core/utils/lists';
import { getListItemDisplayTime, type ListEntry, type ThreadRowItem } from './row-values';

export const RECENTS = 'RECENTS';
export const GROUPS = 'GROUPS';
export const DIRECT = 'DIRECT MESSAGES';
export const TEAMS = 'TEAMS';
/** How many recent conversations show at first, and how many more at each "Show more". */
export const RECENTS_STEP = 5;

export type ConvoListItem = RowItem | SectionLabelItem | ShowMoreItem | RepeatsToggleItem;

interface Item {
  /** Unique in the list. */
  key: string;
  /** The section's key; empty in a flat list. */
  section: string;
}

export interface RowItem extends Item {
  type: 'row';
  entry: ListEntry;
  /** An earlier section shows it already. */
  isRepeat: boolean;
}

export interface SectionLabelItem extends Item {
  type: 'label';
  label: string;
  count?: number;
  isCollapsed: boolean;
  hasUnread: boolean;
  team?: TeamRecord;
}

export interface ShowMoreItem extends Item {
  type: 'button';
  isExpanded: boolean;
}

export interface RepeatsToggleItem extends Item {
  type: 'duplicatesToggle';
  hiddenDuplicateCount: number;
  showing: boolean;
}

export interface Arrangement {
  /** Newest first. */
  conversations: readonly Conversation[];
  /** By name, as are the next three. */
  pinned: readonly Conversation[];
  inTeams: readonly Conversation[];
  /** Made once and not with every message, since there may be thousands. */
  groups: readonly RowItem[];
  direct: readonly RowItem[];
  threads: readonly ThreadRowItem[];
  /** A conversation's time counts the replies in its threads. */
  withReplies: boolean;
  unreadCountOf: (entry: ListEntry) => number;
  /** The conversations that are unread, or were read while their column is still open. */
  unread: readonly Conversation[];
  /** Absent until the teams are loaded. */
  teams?: Readonly<Record<string, TeamRecord>>;
  collapseState: Readonly<Record<string, boolean>>;
  /** Keys of the sections that show their repeats. */
  showingRepeats: ReadonlySet<string>;
  numberOfRecents: number;
}

export function isSameItem(a: ConvoListItem, b: ConvoListItem): boolean {
  if (a === b) return true;
  for (const field in a) if (a[field as keyof Item] !== b[field as keyof Item]) return false;
  return true;
}

/** One list without labels: pinned first, then newest first. */
export function flatList(entries: readonly ListEntry[], withReplies: boolean): ConvoListItem[] {
  const byTime = newestFirst(entries, withReplies);
  return rowsOf('', [...byTime.filter(({ pinned }) => pinned), ...byTime.filter(({ pinned }) => !pinned)]);
}

export function rowsOf(section: string, entries: readonly ListEntry[]): RowItem[] {
  return entries.map((entry) => row(entry, section, false));
}

/** The sections in their order. An entry belongs to the first open one that takes it, and is a repeat in later ones. */
export function sectionedList(arrangement: Arrangement): ConvoListItem[] {
  const { conversations, pinned, groups, direct, inTeams, threads, withReplies, unreadCountOf, unread, teams } = arrangement;
  const { collapseState, showingRepeats, numberOfRecents } = arrangement;
  const claimed = new Set<ListEntry>();
  const unreadEntries = new Set([...unread, ...threads].filter(unreadCountOf));

  const section = (key: string, entries: readonly ListEntry[], team?: TeamRecord) =>
    sectionOfRows(key, rowsOf(key, entries), team);
  const sectionOfRows = (key: string, candidates: readonly RowItem[], team?: TeamRecord): ConvoListItem[] => {
    if (candidates.length === 0) return [];
    const isCollapsed = !!collapseState[key];
    const showing = showingRepeats.has(key);
    const fresh = candidates.filter(({ entry }) => !claimed.has(entry));
    const repeatCount = candidates.length - fresh.length;
    const own = key === RECENTS ? fresh.slice(0, numberOfRecents) : fresh;
    const rest = new Set(showing ? fresh.slice(own.length) : []);
    const asRepeat = (item: RowItem) => (claimed.has(item.entry) ? row(item.entry, key, true) : item);
    const shown = showing ? candidates.filter((item) => !rest.has(item)).map(asRepeat) : own;

    const count = key === RECENTS ? undefined : candidates.length;
    const hasUnread = shown.some(({ entry }) => unreadEntries.has(entry));
    const head = label(key, { label: team?.teamName.toUpperCase() ?? key, count, isCollapsed, hasUnread, team });
    if (isCollapsed) return [head];

    const items = [head, ...shown];
    for (const { entry } of own) claimed.add(entry);
    if (key === RECENTS && fresh.length > RECENTS_STEP) {
      items.push({ type: 'button', key: `${key}/more`, section: key, isExpanded: own.length === fresh.length });
    }
    if (repeatCount > 0) {
      items.push({ type: 'duplicatesToggle', key: `${key}/repeats`, section: key, hiddenDuplicateCount: repeatCount, showing });
    }
    return items;
  };

  /** As many as the section can show, and one more, which tells that there are others. */
  const recents = () => {
    const newest = conversations.slice(0, numberOfRecents + claimed.size + 1);
    return newestFirst([...new Set([...newest, ...threads, ...claimed])], withReplies);
  };

  const items = [
    ...section(
      'PINNED',
      sortedBy([...pinned, ...threads.filter((entry) => entry.pinned)], ({ name }) => name?.toLowerCase() ?? ''),
    ),
    ...section('UNREAD', newestFirst([...unread, ...threads.filter((entry) => unreadEntries.has(entry))], withReplies)),
    ...section(RECENTS, recents()),
    ...sectionOfRows(GROUPS, groups),
    ...sectionOfRows(DIRECT, direct),
  ];
  if (!teams) return items;

  const teamSections = sortedBy(Object.values(teams), ({ teamName }) => teamName.toUpperCase())
    .map((team) => ({ team, groups: inTeams.filter((entry) => entry.team?.teamId === team.id) }))
    .filter(({ groups }) => groups.length > 0);
  const isCollapsed = !!collapseState[TEAMS];
  items.push(label(TEAMS, { label: TEAMS, count: teamSections.length, isCollapsed, hasUnread: false }));
  if (isCollapsed) return items;
  return items.concat(teamSections.flatMap(({ team, groups }) => section(`T_${team.teamName.toUpperCase()}`, groups, team)));
}

function label(section: string, fields: Omit<SectionLabelItem, 'type' | keyof Item>): ConvoListItem {
  return { type: 'label', key: `${section}/${fields.team?.id ?? ''}`, section, ...fields };
}

/** A row keeps its key from section to section, so that its element moves with it. */
function row(entry: ListEntry, section: string, isRepeat: boolean): RowItem {
  // A peer chooses the id of a thread, and may take that of a conversation.
  const key = entry instanceof Conversation ? entry.id : `thread:${entry.id}`;
  return { type: 'row', key: isRepeat ? `${section}/${key}` : key, section, entry, isRepeat };
}

function newestFirst(entries: readonly ListEntry[], withReplies: boolean): ListEntry[] {
  return sortedBy(entries, (entry) => -getListItemDisplayTime(entry, withReplies));
}
