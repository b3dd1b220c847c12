import { MessageContentType, MessageLayout, type MessageQuote, QuoteType, type RelayJson } from '@core/records';
import { environment } from '@core/environment';
import { arrivalOf, withPossibleTimes } from './arrival';
import { mayApply, type Standing } from './change-rights';
import { MAX_RECORD_LENGTH, readRecord } from '../../record-shape';

const text: RelayJson = {
  messageId: 'm-1',
  conversationRefId: 'design',
  groupId: 'design',
  from: 'ben-desk',
  fromLinkId: 'ben',
  sequenceId: 7,
  createAt: 1000,
  modifyAt: 1000,
  contentType: MessageContentType.text,
  msg: 'Hello',
};

function nested(levels: number): unknown {
  let value: unknown = 'x';
  while (levels-- > 0) value = [value];
  return value;
}

describe('readRecord', () => {
  it.each<[string, unknown]>([
    ['text that is no JSON', '{"messageId":'],
    ['nothing', undefined],
    ['a list', [text]],
    ['no id', { ...text, messageId: '' }],
    ['an id that would split a key', { ...text, messageId: 'm-1_read' }],
    ['a sender that cannot be put into an address', { ...text, from: '\ud800' }],
    ['a sender whom servers refuse to look up', { ...text, from: 'ben\0' }],
    ['a group that would change an address', { ...text, groupId: '..' }],
    ['a thread that would split a key', { ...text, messageThreadId: 'ana_0' }],
    ['no creation time', { ...text, createAt: undefined }],
    ['a sequence id that is no whole number', { ...text, sequenceId: 1.5 }],
    ['a text that is none', { ...text, msg: { length: 1 } }],
    ['a field of thousands of levels', { ...text, someday: nested(5000) }],
    ['a content of thousands of levels', { ...text, contentJson: JSON.stringify({ someday: nested(2400) }) }],
    ['a huge record', { ...text, msg: 'x'.repeat(MAX_RECORD_LENGTH) }],
  ])('refuses %s', (_, input) => expect(readRecord(input)).toBeUndefined());

  it.each<[string, object, object]>([
    ['a quote that does not parse', { quoteJson: '{"quoteType"' }, { quoteJson: {} }],
    ['a title that is a number', { contentJson: '{"title":7}' }, { contentJson: { title: '7' } }],
    ['labels that are no list', { contentJson: { labels: 'a', name: 'b' } }, { contentJson: { name: 'b' } }],
    ['a due day that throws when it is compared', { contentJson: { allDay: { toString: 0 } } }, { contentJson: {} }],
    ['a mention without a record', { mentionUsers: { ana: null } }, {}],
    ['a place that throws when it is read', { orderId: { toString: null } }, {}],
  ])('takes a message in spite of %s', (_, odd, taken) => {
    expect(readRecord({ ...text, ...odd })).toEqual({ ...text, contentJson: '', quoteJson: '', ...taken });
  });

  it('believes nothing that only this device can know', () => {
    const forged = {
      absoluteFilePath: '/etc/passwd',
      uploadStatus: 'failed',
      sortingId: 'ana_1',
      outgoing: true,
      messageStatus: 3,
      senderAvatar: 'https://tracker.test/a.png',
      threadAvatar: 'https://tracker.test/b.png',
    };
    const quoteJson = JSON.stringify({ quoteType: 'Replied', sourceThumbURL: 'https://tracker.test' });
    expect(readRecord(JSON.stringify({ ...text, ...forged, quoteJson }))).toEqual({
      ...text,
      contentJson: '',
      quoteJson: { quoteType: 'Replied' },
    });
  });

  it('keeps the picture of an unknown thread when it lies in the own storage, and the true end of a file name', () => {
    environment.otherOrigins.push('https://files.test');
    const threadAvatar = 'https://files.test/ben.jpg';
    const record = readRecord({ ...text, threadAvatar, contentJson: { name: 'photo\u202egpj.exe' } });
    expect(record).toMatchObject({ threadAvatar, contentJson: { name: 'photogpj.exe' } });
  });

  it('completes what a sender may leave out, and takes kinds that it does not know', () => {
    const sparse = {
      ...text,
      contentType: 'Poll',
      msg: null,
      modifyAt: undefined,
      sequenceId: undefined,
      messageThreadId: 'root',
    };
    expect(readRecord(sparse)).toMatchObject({ contentType: 'Poll', msg: '', modifyAt: 1000, threadId: 'root' });
  });
});

describe('mayApply', () => {
  const senders: Record<string, Standing & { linkId: string }> = {
    author: { linkId: 'ben', isMember: true, isAdmin: false, mayPost: true, isOwnAccount: false },
    member: { linkId: 'cleo', isMember: true, isAdmin: false, mayPost: true, isOwnAccount: false },
    admin: { linkId: 'dov', isMember: true, isAdmin: true, mayPost: true, isOwnAccount: false },
    me: { linkId: 'ana', isMember: true, isAdmin: false, mayPost: true, isOwnAccount: true },
    former: { linkId: 'eve', isMember: false, isAdmin: false, mayPost: true, isOwnAccount: false },
  };
  const quoting = (quoteJson: MessageQuote) => ({ ...text, quoteJson });
  const edit = quoting({ quoteType: QuoteType.edited });
  const deletion = quoting({ quoteType: QuoteType.deleted });
  const wipe = quoting({ quoteType: QuoteType.edited, deleteChat: true });
  const note = { ...text, contentType: MessageContentType.note };
  const reaction = { ...text, contentType: MessageContentType.reaction };
  const attachment = { ...text, layout: MessageLayout.note };

  it.each<[string, RelayJson, RelayJson | null, string]>([
    ['a new message', text, null, 'author member admin me former'],
    ['overwriting', text, text, 'author'],
    ['editing', edit, text, 'author'],
    ['editing a note', edit, note, 'author member admin me'],
    ['editing an attachment', edit, attachment, 'author'],
    ['a reaction under the id of a note', reaction, note, 'author'],
    ['taking a reaction back', { ...deletion, contentType: MessageContentType.reaction }, reaction, 'author'],
    ['deleting', deletion, text, 'author admin me'],
    ['deleting a note', deletion, note, 'author member admin me'],
    ['deleting an attachment', deletion, attachment, 'author member admin me'],
    ['overwriting a system message', text, { ...text, fromLinkId: undefined }, ''],
    ['reaching into another conversation', deletion, { ...note, conversationRefId: 'weekend' }, ''],
    ['wiping a group', wipe, text, 'admin me'],
    ['wiping a group without a stored marker', wipe, null, 'admin me'],
    ['wiping a one-to-one chat', { ...wipe, groupId: '' }, text, 'author member admin me former'],
  ])('%s', (_, record, stored, expected) => {
    const allowed = Object.entries(senders).filter(([, sender]) =>
      mayApply({ ...record, fromLinkId: sender.linkId }, stored, sender),
    );
    expect(allowed.map(([name]) => name).join(' ')).toBe(expected);
  });
});

describe('arrivalOf', () => {
  it.each([
    [{ modifyAt: 1001, sequenceId: 7 }, 'change'],
    [{ modifyAt: 1000, sequenceId: 7 }, 'repeat'],
    [{ modifyAt: 1000, sequenceId: undefined }, 'repeat'],
    [{ modifyAt: 1000, sequenceId: 6 }, 'change'],
    [{ modifyAt: 999, sequenceId: 7 }, 'stale'],
    [{ modifyAt: 999, sequenceId: 6 }, 'stale'],
    [{ modifyAt: -1, sequenceId: 7 }, 'change'],
  ])('%o over the stored message is a %s', (record, expected) => expect(arrivalOf(record, text)).toBe(expected));
});

test('a message from the future gets the time of its arrival, and its changes keep their distance', () => {
  const [now, ahead] = [5000, 253_370_764_800_000];
  const times = (createAt: number, modifyAt: number, stored: RelayJson | null, at = now) => {
    const record = withPossibleTimes({ ...text, createAt, modifyAt }, stored, at);
    return [record.createAt, record.modifyAt];
  };
  const stored = { ...text, createAt: now, modifyAt: now };
  expect(times(4000, 4500, null)).toEqual([4000, 4500]);
  expect(times(ahead, ahead, null)).toEqual([now, now]);
  expect(times(ahead, ahead, stored, 9000), 'the same once more').toEqual([now, now]);
  expect(times(ahead, ahead + 1000, stored, 9000), 'an edit').toEqual([now, 6000]);
  expect(times(4000, ahead, stored, 9000), 'an edit alone').toEqual([4000, 9000]);
  const own = { ...text, createAt: ahead, modifyAt: ahead };
  expect(times(ahead, ahead + 1000, own), 'an edit of what was written here while the clock was ahead').toEqual([
    ahead,
    ahead + 1,
  ]);
});
