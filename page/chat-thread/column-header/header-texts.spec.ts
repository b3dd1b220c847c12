import { extractAnnouncementSegments } from './announcement-pieces';
import { lastSeenLabel } from './header-labels';

describe('lastSeenLabel', () => {
  it.each([
    ['2026-03-10T00:05', '2026-03-10T23:00', 'today at 12:05 AM'],
    ['2026-03-09T21:07', '2026-03-10T00:01', 'yesterday at 9:07 PM'],
    ['2026-03-04T12:00', '2026-03-10T08:00', 'Wednesday at 12:00 PM'],
    ['2026-03-03T12:00', '2026-03-10T08:00', '03/03/2026 at 12:00 PM'],
    ['2026-02-28T21:07', '2026-03-01T08:00', '28/02/2026 at 9:07 PM'],
  ])('%s seen from %s', (time, now, label) => {
    expect(lastSeenLabel(Date.parse(time), new Date(now)).replace(/\s/g, ' ')).toBe(`last seen ${label}`);
  });
});

describe('extractAnnouncementSegments', () => {
  const tenPixelsEach = (text: string) => [...text].length * 10;

  it.each([
    ['lines', 'one\r\n\n two ', ['one', 'two']],
    ['words', 'hard hats on', ['hard', 'hats', 'on']],
    ['a piece just within the tolerance', 'abc de', ['abc de']],
    ['a long first word stays whole', 'abcdefghij k', ['abcdefghij', 'k']],
    ['a later one is cut between whole characters', 'a 😀😀😀😀😀😀😀 b', ['a', '😀😀😀😀😀', '😀😀 b']],
    ['nothing', ' \n', []],
  ])('%s', (_, text, pieces) => expect(extractAnnouncementSegments(text, 50, tenPixelsEach)).toEqual(pieces));
});
