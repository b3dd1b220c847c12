/*
 * Pins how note content is read, changed, merged and dated. `noteContentOf` turns a record or JSON
 * text into one regular form. The status and due-date helpers return partial records, which
 * `withNoteChange` lays over that form, while `rebasedChange` fits such a partial to content
 * stored in the meantime.
 */
import { type MessageContent, MessageContentType, QuoteType, type RelayJson } from './message';
import { updatePayloadBeforePublishing } from './message-forms';
import {
  dueAtTime,
  dueDateOf,
  dueOnDay,
  newNoteContent,
  noteContentOf,
  rebasedChange,
  toggledStatus,
  withNoteChange,
} from './note';

describe('the content of a note', () => {
  // The inherited name 'constructor' must not pass for a priority, so the lookup asks for own
  // keys. Of the labels 'a', 'a', '' and 'A', the repeat and the empty one go, while case counts.
  it.each([
    [{}, { title: '', details: '', labels: [], followers: [], noteType: 'Note', taskStatus: 0, priority: 'NONE' }],
    [
      { noteType: ' TASK ', taskStatus: '1' },
      { noteType: 'Task', taskStatus: 1 },
    ],
    [
      { noteType: {}, taskStatus: {}, priority: 'constructor' },
      { noteType: 'Note', taskStatus: 0, priority: 'NONE' },
    ],
    [
      { title: null, labels: ['a', 'a', '', 'A'], followers: 'ben' },
      { title: '', labels: ['a', 'A'], followers: [] },
    ],
    [
      { priority: 'LOW', colour: 'teal' },
      { priority: 'LOW', colour: 'teal' },
    ],
  ])('reads %j', (given, expected) => {
    expect(noteContentOf({ contentJson: given as MessageContent })).toMatchObject(expected);
    expect(noteContentOf({ contentJson: JSON.stringify(given) })).toMatchObject(expected);
  });

  it('travels as JSON text when it is new, and as a record when it is edited', () => {
    const note = { contentType: MessageContentType.note, contentJson: { title: 'Rope' } } as RelayJson;
    const edited = { ...note, quoteJson: { quoteType: QuoteType.edited } };
    expect(updatePayloadBeforePublishing(note).contentJson).toBe('{"title":"Rope"}');
    expect(updatePayloadBeforePublishing(edited).contentJson).toEqual({ title: 'Rope' });
  });

  it('holds a due date as a number or not at all', () => {
    const content = noteContentOf({ contentJson: '{"allDay":"20260305","timestamp":"soon"}' });
    expect(content.allDay).toBe(20260305);
    expect(content).not.toHaveProperty('timestamp');
  });

  it('marks a task without a status as done', () => {
    expect(toggledStatus(noteContentOf({ contentJson: { noteType: 'Task' } }))).toEqual({ taskStatus: 1 });
  });

  it('keeps what others have stored since a change was made', () => {
    const before = { title: 'Boat', details: 'Oars\nRope', labels: ['trip', 'sea'], followers: ['ana'] };
    const change = { title: 'Raft', details: 'Oars\nRope\nSails', labels: ['sea', 'May'] };
    expect(rebasedChange(change, before, before)).toEqual(change);
    // 'Oars' and 'trip' were there before and one side dropped them, so they go; 'Flag', 'Ben',
    // 'Sails' and 'May' are new on one side, so they stay.
    const stored = { ...before, title: 'Ferry', details: 'Rope\nFlag', labels: ['trip', 'sea', 'Ben'], followers: [] };
    const { details = '', labels, ...others } = rebasedChange(change, before, stored);
    expect(details.split('\n').sort()).toEqual(['Flag', 'Rope', 'Sails']);
    expect(labels?.sort()).toEqual(['Ben', 'May', 'sea']);
    // Plain fields are not merged: 'Raft' wins over 'Ferry'. Followers are absent because the
    // change did not name them, so the stored empty list is left alone.
    expect(others).toEqual({ title: 'Raft' });
  });

  it.each([
    [{ allDay: 20260131 }, new Date(2026, 0, 31)],
    [{ allDay: '20261231' }, new Date(2026, 11, 31)],
    [{ allDay: 20260131, timestamp: 5000 }, new Date(5000)],
    [{ allDay: 'soon' }, null],
    [{ allDay: 20260231 }, null],
    [{ timestamp: 1e20 }, null],
    [{}, null],
  ])('is due as %j says', (due, expected) => {
    // 20260231 rolls over to 3 March, whose day number 20260303 differs, hence null. 1e20 lies
    // beyond what a Date can hold.
    expect(dueDateOf(due)).toEqual(expected);
  });

  it('is due on a day or at a time, never both', () => {
    const onDay = withNoteChange(newNoteContent('ana'), dueOnDay(new Date(2026, 0, 31, 23, 59)));
    const atTime = withNoteChange(onDay, dueAtTime(dueDateOf(onDay)!, 0, 15));
    // Strict equality also fails on a key that is present but undefined, so the old `allDay` must
    // really be gone.
    expect(atTime).toStrictEqual({ ...newNoteContent('ana'), timestamp: new Date(2026, 0, 31, 0, 15).getTime() });
    expect(withNoteChange(atTime, dueOnDay(dueDateOf(atTime)!))).toStrictEqual({ ...newNoteContent('ana'), allDay: 20260131 });
  });
});
