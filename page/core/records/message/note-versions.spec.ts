import { MessageContentType, type NoteContentJson, type RelayJson } from './message';
import { newNoteContent, noteContentOf, withNoteChange } from './note';
import { isToJoin, joinedNote, type NoteChange, saysTheSame, withChanges } from './note-versions';

type Change = Partial<NoteContentJson>;

/** A new note, or what somebody makes of a stored one. */
function version(from: string, modifyAt: number, change: Change, stored?: RelayJson): RelayJson {
  const content = withNoteChange(stored ? noteContentOf(stored) : newNoteContent('ana'), change);
  const contentJson = withChanges(content, { from, modifyAt }, stored);
  return { messageId: 'm', contentType: MessageContentType.note, from, modifyAt, contentJson } as RelayJson;
}

const begun = version('cleo', 1, {
  title: 'Boat',
  details: 'Oars\nRope',
  labels: ['trip'],
  allDay: 20260305,
  assignedTo: 'cleo',
});
const edited = (from: string, modifyAt: number, change: Change, stored = begun) => version(from, modifyAt, change, stored);

function take(row: RelayJson, other: RelayJson): RelayJson {
  return { ...(other.modifyAt > row.modifyAt ? other : row), ...joinedNote(row, other) };
}

function shown(row: RelayJson): NoteContentJson {
  const content = noteContentOf(row);
  return withNoteChange(content, { labels: content.labels.toSorted(), includes: undefined, changes: undefined });
}

it.each<[string, Change, Change, Change]>([
  ['a text and a tick', { details: 'Oars\nRope\nSails' }, { taskStatus: 1 }, { details: 'Oars\nRope\nSails', taskStatus: 1 }],
  ['two lines', { details: 'Oars\nRope\nSails' }, { details: 'Oars\nRope\nFlag' }, { details: 'Oars\nRope\nFlag\nSails' }],
  ...['3. May: oars\n3. May: sails', '- Oars\n  - Rope\n\n1. Sails\n2. 3. May\n- - Flag\n4. '].map(
    (details): [string, Change, Change, Change] => [
      'a list and a tick',
      { details },
      { taskStatus: 1 },
      { details, taskStatus: 1 },
    ],
  ),
  ['words beside two lines', { details: 'Oars: 4\nRope' }, { details: 'Oars\nRope: 9 m' }, { details: 'Oars: 4\nRope: 9 m' }],
  [
    'words beside a line and one below it',
    { details: 'Oars: 4\nRope' },
    { details: 'Oars\nSails\nRope' },
    { details: 'Oars: 4\nSails\nRope' },
  ],
  ['two titles', { title: 'Ferry' }, { title: 'Raft' }, { title: 'Raft' }],
  ['labels', { labels: ['sea'] }, { labels: ['trip', 'May'] }, { labels: ['May', 'sea'] }],
  ['a day and a time', { allDay: 20260306 }, { allDay: undefined, timestamp: 5000 }, { allDay: undefined, timestamp: 5000 }],
  ['a date that is gone and a title', { allDay: undefined }, { title: 'Raft' }, { allDay: undefined, title: 'Raft' }],
  ['an assignee and none', { assignedTo: 'dov' }, { assignedTo: undefined }, { assignedTo: undefined }],
  ['a line that is gone and the room above it', { details: 'Oars' }, { details: 'Oars\n\nRope' }, { details: 'Oars' }],
  [
    'an empty last line and a new one',
    { details: 'Oars\nRope\n' },
    { details: 'Oars\nRope\nSails' },
    { details: 'Oars\nRope\nSails' },
  ],
  ['a line that is gone and its new words', { details: 'Oars' }, { details: 'Oars\nLong rope' }, { details: 'Oars\nLong rope' }],
])('%s that were changed apart both stand, whichever comes first', (_, theirs, mine, expected) => {
  const versions = [edited('ben', 5, theirs), edited('me', 9, mine)];
  for (const arrived of [versions, versions.toReversed()]) {
    const row = arrived.reduce((stored, each) => take(stored, each), begun);
    expect(shown(row)).toEqual(shown(edited('', 9, expected)));
    const { changes } = noteContentOf(row);
    expect(noteContentOf(edited('me', 12, {}, row)).changes, 'that they were joined is no change').toEqual(changes);
  }
});

it('keeps an order of lines on the device that has made it, which passes it on', () => {
  const mine = take(begun, edited('me', 5, { details: 'Rope\nOars' }));
  const row = take(mine, edited('ben', 9, { taskStatus: 1 }));
  expect([noteContentOf(row).details, isToJoin(row, ['me'])]).toEqual(['Rope\nOars', true]);
});

it('is sent anew by the authors of what is missing and of the newest version, and by nobody else', () => {
  const [older, newer] = [edited('ben', 5, { title: 'Ferry' }), edited('me', 9, { taskStatus: 1 })];
  const rows = [take(take(begun, older), newer), take(take(begun, newer), older)];
  for (const row of rows) expect(['ben', 'me', 'cleo'].map((id) => isToJoin(row, [id]))).toEqual([true, true, false]);
  const joined = take(rows[0], edited('me', 12, {}, rows[0]));
  expect(isToJoin(joined, ['ben', 'me'])).toBe(false);
  expect(isToJoin(take(joined, older), ['ben', 'me']), 'a repeat').toBe(false);
  const sameTime = take(take(begun, edited('ben', 5, { title: 'Ferry' })), edited('me', 5, { title: 'Raft' }));
  expect(isToJoin(sameTime, ['me']), 'each phone keeps another one').toBe(true);
});

it('counts each change from when it was made, also when it leaves with a later one', () => {
  const renamed = take(begun, edited('ben', 5, { title: 'Ferry' }));
  const unsent = edited('ben', 9, { taskStatus: 1 }, renamed);
  expect(noteContentOf(take(take(begun, edited('me', 7, { title: 'Raft' })), unsent))).toMatchObject({
    title: 'Raft',
    taskStatus: 1,
  });
});

/** It throws where it is taken for a text or a number. */
const ODD = { toString: 1, valueOf: 1 };
const oddRooms = (parts: object) => Object.fromEntries(Object.keys(parts).map((mark) => [`${mark}+`, ODD]));

it.each<[string, (changes: readonly NoteChange[]) => unknown]>([
  ['far ahead', (changes) => changes.map((change) => ({ ...change, modifyAt: 9e14 }))],
  ['of other types', (changes) => changes.map(({ parts }, index) => ({ from: index, modifyAt: '5', parts: Object.keys(parts) }))],
  ['of odd objects', (changes) => changes.map((change) => ({ ...change, from: ODD, modifyAt: ODD }))],
  ['of odd parts', (changes) => changes.map(({ parts }) => ({ from: 'zoe', modifyAt: 6, parts: oddRooms(parts) }))],
  ['no list', ([change]) => change],
  ['text', (changes) => JSON.stringify(changes)],
])('nobody loses anything by a version whose changes are %s', (_, forge) => {
  const mine = take(begun, edited('ben', 5, { details: 'Oars\nRope\nSails' }));
  const forged = edited('dov', 6, { title: 'Raft' });
  const content = noteContentOf(forged);
  Object.assign(forged, { contentJson: { ...content, odd: ODD, includes: { ana: ODD }, changes: forge(content.changes!) } });
  const row = take(mine, forged);
  expect(noteContentOf(row)).toMatchObject({ title: 'Raft', details: 'Oars\nRope\nSails' });
  const next = take(row, edited('ben', 8, { title: 'Ferry', details: 'Oars\nRope\nSails\nFlag' }, row));
  expect(noteContentOf(next).title).toBe('Ferry');
  expect(noteContentOf(take(next, edited('me', 9, { taskStatus: 1 }, row))).details).toBe('Oars\nRope\nSails\nFlag');
});

it('keeps what somebody did who was away for hundreds of changes', () => {
  const labels = Array.from({ length: 600 }, (_, index) => [`Label ${index}`]);
  const row = labels.reduce((stored, each, index) => take(stored, edited('me', 1000 + index, { labels: each }, stored)), begun);
  const apart = take(begun, edited('ben', 900, { title: 'Ferry', details: 'Oars\nRope\nSails' }));
  const expected = { title: 'Ferry', details: 'Oars\nRope\nSails', labels: labels[599] };
  expect(noteContentOf(take(apart, row))).toMatchObject(expected);
  expect(isToJoin(take(apart, row), ['ben'])).toBe(true);

  const renamed = take(begun, edited('me', 2, { title: 'Raft' }));
  const ahead = labels.reduce(
    (stored, each, index) => take(stored, edited('me', 1000 + index, { labels: each }, stored)),
    renamed,
  );
  const nameBack = take(apart, edited('ben', 901, { title: 'Boat' }, apart));
  expect(noteContentOf(take(nameBack, ahead)).title).toBe('Boat');
});

it.each<[string, Change]>([
  ['ticked a task', { taskStatus: 1 }],
  ['added a line', { details: 'Oars\nRope\nSails' }],
  ['taken out a line', { details: 'Oars' }],
  ['added a label', { labels: ['trip', 'sea'] }],
])('a phone that tells nothing takes back that somebody has %s', (_, change) => {
  const row = take(begun, edited('me', 5, change));
  const back = edited('phone', 9, begun.contentJson as Change, row);
  back.contentJson = withNoteChange(noteContentOf(back), { includes: undefined, changes: undefined });
  expect(shown(take(row, back))).toEqual(shown(begun));
});

/** Somebody's desktop, or a phone, which knows nothing but the newest version. */
class Device {
  row: RelayJson;
  isOnline = true;
  private unsent: RelayJson[] = [];
  private readonly inbox: { version: RelayJson; arrivesAt: number }[] = [];

  constructor(
    private readonly team: Team,
    readonly id: string,
    readonly isPhone = false,
  ) {
    this.row = team.versions[0];
  }

  edit(change: Change): void {
    const modifyAt = Math.max(this.team.time, this.row.modifyAt + 1);
    const next = edited(this.id, modifyAt, change, this.row);
    // A phone sends nothing that the person has left as it was.
    if (this.isPhone && saysTheSame(next, this.row)) return;
    const unknown: Change = { includes: undefined, changes: undefined };
    for (const name of this.team.copied) Object.assign(unknown, { [name]: noteContentOf(this.row)[name] });
    if (this.isPhone) next.contentJson = withNoteChange(noteContentOf(next), unknown);
    this.row = this.isPhone ? next : take(this.row, next);
    this.team.versions.push(next);
    this.unsent = this.isPhone ? [...this.unsent, next] : [next];
  }

  /** The relay keeps the order of one sender's messages, and of no others. */
  send(): void {
    for (const version of this.isOnline ? this.unsent.splice(0) : [])
      for (const { inbox } of this.team.devices.filter((each) => each !== this)) {
        const last = inbox.findLast((each) => each.version.from === this.id)?.arrivesAt ?? 0;
        inbox.push({ version, arrivesAt: Math.max(last, this.team.time + 20 + 300 * this.team.chance()) });
      }
  }

  receive(): void {
    if (!this.isOnline) return;
    const arrived = this.inbox.filter(({ arrivesAt }) => arrivesAt <= this.team.time).sort((a, b) => a.arrivesAt - b.arrivesAt);
    for (const each of arrived) {
      this.inbox.splice(this.inbox.indexOf(each), 1);
      const { version } = each;
      if (!this.isPhone) this.row = take(this.row, version);
      else if (version.modifyAt > this.row.modifyAt) this.row = version;
      if (!this.isPhone && isToJoin(this.row, [this.id, this.id.split('-')[0]])) this.edit({});
    }
  }

  get isAtRest(): boolean {
    return this.unsent.length + this.inbox.length === 0;
  }
}

function linesIn(details: string): string[] {
  return details.split('\n').map((line) => line.replace(/^\d+\. +/, ''));
}

class Team {
  time = 1000;
  readonly versions: RelayJson[];
  readonly devices: Device[];
  private readonly isNumbering: boolean;

  constructor(
    private random: number,
    ids: string[],
    /** What phones copy, though they don't know it. */
    readonly copied: readonly (keyof NoteContentJson)[] = [],
  ) {
    this.isNumbering = random % 2 === 0;
    this.versions = [edited('cleo', 2, { details: this.written(linesIn(noteContentOf(begun).details)) })];
    this.devices = ids.map((id) => new Device(this, id, id === 'phone'));
  }

  chance(): number {
    return (this.random = (this.random * 48_271) % 2_147_483_647) / 2_147_483_647;
  }

  pick<Choice>(choices: readonly Choice[]): Choice {
    return choices[Math.floor(this.chance() * choices.length)];
  }

  /** A device that began with any version, and to which all have come in any order, some of them twice. */
  latecomer(): RelayJson {
    const arrived = [...this.versions, ...this.versions.slice(0, 9)].map((version) => ({ version, at: this.chance() }));
    return arrived.sort((a, b) => a.at - b.at).reduce((row, { version }) => take(row, version), this.pick(this.versions));
  }

  pass(time: number): void {
    for (const end = this.time + time; this.time < end; this.time += 50) {
      for (const device of this.devices) device.send();
      for (const device of this.devices) device.receive();
    }
  }

  /** Some teams number the lines of their notes. */
  private written(lines: string[]): string {
    return lines.map((line, index) => (this.isNumbering ? `${index + 1}.  ${line}` : line)).join('\n');
  }

  /** What is wrong in the end with the work of some rounds in which some are cut off. */
  faultAfter(rounds: number, edits: number, away: number): string | undefined {
    const words = new Map<string, boolean>();
    const formerTitles = new Set<string>();
    let [taskStatus, count] = [0, 0];
    const change = (device: Device): Change => {
      const { title, details, labels, taskStatus: status } = noteContentOf(device.row);
      const lines = linesIn(details);
      const kind = this.chance();
      const word = kind < 0.4 ? `Word ${++count}` : this.pick([...lines, ...labels].filter((each) => each.startsWith('Word')));
      const place = Math.floor(this.chance() * lines.length);
      if (word && kind < 0.6) words.set(word, kind < 0.4);
      if (kind < 0.3) return { details: this.written(lines.toSpliced(place, 0, word)) };
      if (kind < 0.4) return { labels: [...labels, word] };
      if (kind < 0.6)
        return { details: this.written(lines.filter((each) => each !== word)), labels: labels.filter((each) => each !== word) };
      // Lines in another order don't show what such a phone has known.
      if (kind < 0.7 && device.isPhone && this.copied.length === 0) return {};
      if (kind < 0.7) return { details: this.written([...lines.toSpliced(place, 1), lines[place]]) };
      if (kind < 0.8 && formerTitles.add(title)) return { title: `Title ${++count}` };
      if (device !== this.devices[0]) return { priority: this.pick(['LOW', 'HIGH']) };
      return { taskStatus: (taskStatus = 1 - status) as 0 | 1 };
    };
    for (let round = 0; round < rounds; round++) {
      for (const device of this.devices) device.isOnline = this.chance() >= away;
      for (let step = 0; step < edits * this.devices.length; step++) {
        const device = this.pick(this.devices);
        device.edit(change(device));
        this.pass(1000 * this.chance());
      }
      for (const device of this.devices) device.isOnline = true;
      this.pass(10_000);
      const isLast = round === rounds - 1 && !this.devices.some(({ isPhone }) => isPhone);
      const latecomers = isLast ? [this.latecomer(), this.latecomer()] : [];
      const [content, ...others] = [...this.devices.map(({ row }) => row), ...latecomers].map(shown);
      const lines = linesIn(content.details);
      const all = [...lines, ...content.labels];
      if (!this.devices.every(({ isAtRest }) => isAtRest)) return 'no rest';
      if (others.some((other) => JSON.stringify(Object.entries(other).sort()) !== JSON.stringify(Object.entries(content).sort())))
        return 'they differ';
      const wrong = [...words].find(([word, isThere]) => all.includes(word) !== isThere);
      if (wrong) return wrong[1] ? 'lost' : 'back';
      if (new Set(lines).size < lines.length) return 'twice';
      if (content.details !== this.written(lines)) return 'miscounted';
      if (formerTitles.has(content.title) || content.taskStatus !== taskStatus) return 'a wrong field';
    }
    return undefined;
  }
}

it.each([
  { who: 'two people', ids: ['ana', 'ben'] },
  { who: 'three people', ids: ['ana', 'ben', 'cleo'] },
  { who: "one person's two desktops, and another person", ids: ['ana-desk', 'ana-laptop', 'ben'] },
  { who: 'two people online for half an hour', ids: ['ana', 'ben'], rounds: 1, edits: 60, away: 0, runs: 6 },
  { who: 'five people', ids: ['ana', 'ben', 'cleo', 'dov', 'eva'], runs: 6 },
  {
    who: 'two people and a phone that copies what it does not know',
    ids: ['ana', 'ben', 'phone'],
    copied: ['includes', 'changes'] as const,
    runs: 40,
  },
  {
    who: 'two people and a phone that copies only what its version was made from',
    ids: ['ana', 'ben', 'phone'],
    copied: ['includes'] as const,
    rounds: 1,
    runs: 40,
  },
  { who: 'two people and a phone that leaves it out', ids: ['ana', 'ben', 'phone'], rounds: 1, away: 0.3, runs: 40 },
])('$who agree, and nothing is lost or comes back', ({ ids, copied, runs = 12, rounds = 5, edits = 3, away = 0.6 }) => {
  const faults = Array.from({ length: runs }, (_, run) => {
    const fault = new Team(7919 * (run + 1), ids, copied).faultAfter(rounds, edits, away);
    return fault ? [`${run}: ${fault}`] : [];
  }).flat();
  expect(faults).toEqual([]);
});
