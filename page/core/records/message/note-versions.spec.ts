import { MessageContentType, type NoteContentJson, type RelayJson } from './message';
import { newNoteContent, noteContentOf } from './note';
import { joinedWith, versionsWith } from './note-versions';

const begun = { ...newNoteContent('ana'), title: 'Boat', details: 'Oars\nRope', labels: ['trip'], allDay: 20260305 };

function note(from: string, modifyAt: number, change: Partial<NoteContentJson> = {}): RelayJson {
  const contentJson = noteContentOf({ contentJson: { ...begun, ...change } });
  return { messageId: 'm', contentType: MessageContentType.note, from, modifyAt, contentJson } as RelayJson;
}

/** What the device that wrote the last of these makes of them, and then of the one that arrives. */
function join(written: RelayJson[], arrived: RelayJson, device = 'me'): NoteContentJson | undefined {
  const row = [...written, arrived].reduce(
    (stored, other) => {
      const newer = other.modifyAt > stored.modifyAt ? other : stored;
      return { ...newer, versions: versionsWith(stored, other) };
    },
    note('cleo', 1),
  );
  return joinedWith(arrived, row, device);
}

it.each<[string, Partial<NoteContentJson>, Partial<NoteContentJson>, Partial<NoteContentJson>]>([
  ['a text and a tick', { details: 'Oars\nRope\nSails' }, { taskStatus: 1 }, { details: 'Oars\nRope\nSails', taskStatus: 1 }],
  ['two lines', { details: 'Oars\nRope\nSails' }, { details: 'Oars\nRope\nFlag' }, { details: 'Oars\nRope\nSails\nFlag' }],
  ['another order and a tick', { details: 'Rope\nOars' }, { taskStatus: 1 }, { details: 'Rope\nOars', taskStatus: 1 }],
  ['two titles', { title: 'Ferry' }, { title: 'Raft' }, { title: 'Raft' }],
  ['labels', { labels: ['sea'] }, { labels: ['trip', 'May'] }, { labels: ['May', 'sea'] }],
  ['a day and a time', { allDay: 20260306 }, { allDay: undefined, timestamp: 5000 }, { allDay: undefined, timestamp: 5000 }],
  ['a date that is gone and a title', { allDay: undefined }, { title: 'Raft' }, { allDay: undefined, title: 'Raft' }],
])('%s that were changed apart both stand', (_, theirs, mine, expected) => {
  const own = note('me', 9, mine);
  const joined = join([own], note('ben', 5, theirs)) ?? noteContentOf(own);
  expect({ ...joined, labels: joined.labels.toSorted() }).toEqual(
    noteContentOf({ contentJson: { ...begun, ...mine, ...expected } }),
  );
});

it('is joined by one device alone, and only where something is missing', () => {
  const theirs = note('ben', 5, { title: 'Ferry' });
  const mine = note('me', 9, { taskStatus: 1 });
  expect(join([mine], theirs, 'my laptop'), 'by whoever made the newer change').toBeUndefined();
  expect(join([theirs, note('me', 9, { title: 'Ferry', taskStatus: 1 })], theirs), 'a repeat').toBeUndefined();
  expect(join([mine], note('ben', 10, { title: 'Ferry' })), 'a newer one').toBeUndefined();
  // Somebody else has gone on from the own change meanwhile.
  const later = note('cleo', 12, { taskStatus: 1, priority: 'HIGH' });
  expect(join([mine, later], theirs)).toMatchObject({ title: 'Ferry', taskStatus: 1, priority: 'HIGH' });
  const sameTime = note('ben', 9, { title: 'Ferry' });
  expect([join([mine], sameTime), join([sameTime], mine, 'ben')]).toEqual([expect.anything(), undefined]);
});

it('tells a tick that was taken back from one that nobody had seen', () => {
  const ticks = [1, 0, 1, 0].map((taskStatus, index) => note('ben', 2 + 2 * index, { taskStatus: taskStatus as 0 | 1 }));
  const titles = ['Raft', 'Ferry', 'Yacht', 'Canoe'].map((title, index) => note('me', 3 + 2 * index, { title }));
  expect(join([...titles, ...ticks.slice(0, 3)], ticks[3])).toBeUndefined();
  expect(join([...titles, ...ticks.slice(0, 2)], ticks[2])).toMatchObject({ title: 'Canoe', taskStatus: 1 });
});

it('keeps a line that somebody took away without having seen how it was changed', () => {
  const details = 'Oars\nLong rope';
  const mine = [note('me', 4, { details }), note('me', 9, { details, taskStatus: 1 })];
  expect(join(mine, note('ben', 5, { details: 'Oars' }))?.details ?? details).toBe(details);
});

it('keeps all that was done while somebody was away for long', () => {
  const labels = Array.from({ length: 150 }, (_, index) => `Label ${index}`);
  const meanwhile = labels.map((_, index) => note('me', 1000 + 10 * index, { labels: labels.slice(0, index + 1) }));
  const joined = join(meanwhile, note('ben', 2000, { labels: [], title: 'Ferry' }));
  expect(joined).toMatchObject({ title: 'Ferry', labels });
});
