import { shouldDisableContextMenu, shouldDisableContextMenuEmoji, shouldDisableReply } from '@chat-thread/core';
import { MessageContentType as Type, QuoteType, type RelayJson } from '@core/records';
import { testMessage } from '@db/testing/rows';
import { buildContextMenuForMessage, type MenuFacts } from './menu-rules';

const RECEIVED_FROM_PEER: MenuFacts = {
  isOwn: false,
  isGroup: false,
  isAdmin: false,
  isNoteAttachment: false,
  isCutOff: false,
  isRestrictedGroup: false,
  hasMessageInfo: false,
  hasNoteEntry: false,
  isMarkedUnread: false,
  isShownRoot: false,
  hasSelection: false,
  isDownloaded: false,
};
const own = { isOwn: true };
const admin = { isGroup: true, isAdmin: true };
const withInfo = { hasMessageInfo: true };
const deleted = { quoteJson: { quoteType: QuoteType.deleted } };
const forwardedLink = {
  contentType: Type.webLink,
  contentJson: '{"url":"https://example.org"}',
  quoteJson: { quoteType: QuoteType.forwarded, forwardedSourceMessageId: 'source' },
};
const picture = { contentType: Type.image, msg: '', contentUrls: ['https://storage.example/1'] };
const WHOLE_BAR = 'react reply more';

test.each<[string, Partial<RelayJson>, Partial<MenuFacts>, menu: string, bar: string]>([
  ['an own text', {}, own, 'copy forward edit delete', WHOLE_BAR],
  ['a received text', {}, {}, 'copy forward markAsUnread', WHOLE_BAR],
  [
    'the text that is marked unread, partly selected',
    {},
    { isMarkedUnread: true, hasSelection: true },
    'copy selectedCopy forward',
    WHOLE_BAR,
  ],
  ["a member's text, for a member", {}, { isGroup: true, ...withInfo }, 'copy forward info markAsUnread', WHOLE_BAR],
  ['a received root, in its thread', {}, { isShownRoot: true }, 'copy forward', WHOLE_BAR],
  ["a member's text, for an admin", {}, admin, 'copy forward markAsUnread delete', WHOLE_BAR],
  ["a peer's text, which has no receipts to show", {}, withInfo, 'copy forward markAsUnread', WHOLE_BAR],
  ["a peer's note", { contentType: Type.note, msg: '' }, {}, 'forward markAsUnread delete', WHOLE_BAR],
  [
    'an own text, where notes can be written',
    {},
    { ...own, hasNoteEntry: true },
    'copy forward edit createNote delete',
    WHOLE_BAR,
  ],
  ['an own note', { contentType: Type.note, msg: '' }, own, 'forward delete', WHOLE_BAR],
  [
    'an own forwarded link',
    forwardedLink,
    { ...own, ...withInfo },
    'copy copyWeblink forward edit info goToSource delete',
    WHOLE_BAR,
  ],
  [
    'an own text in a restricted group',
    {},
    { ...own, isGroup: true, isRestrictedGroup: true },
    'copy forward delete',
    'react more',
  ],
  ['an own text after leaving or blocking', {}, { ...own, isCutOff: true }, 'copy forward', 'more'],
  ["a member's text, for an admin who has left", {}, { ...admin, isCutOff: true }, 'copy forward', 'more'],
  ['a picture that was saved', picture, { isDownloaded: true }, 'forward download showInFinder markAsUnread', WHOLE_BAR],
  ['a picture that failed to load', { ...picture, errorOccured: true }, {}, 'forward markAsUnread', WHOLE_BAR],
  ['a failed upload', { contentType: Type.image, uploadStatus: 'failed' }, { ...own, ...withInfo }, 'delete', 'more'],
  ['a deleted message', deleted, own, '', ''],
  ['a deleted message in a group with receipts', deleted, { ...own, ...admin, ...withInfo }, 'info', 'more'],
  ['an own call', { contentType: Type.call }, { ...own, ...admin, ...withInfo }, '', ''],
  ["a member's call, for an admin", { contentType: Type.call }, { ...admin, ...withInfo }, 'delete', ''],
  ['a system message, for an admin', { contentType: Type.systemMessage }, admin, '', ''],
])('menu and hover bar of %s', (_name, fields, given, menu, bar) => {
  const message = testMessage(1, { contentType: Type.text, msg: 'Hello', ...fields });
  const facts = { ...RECEIVED_FROM_PEER, ...given };
  const buttons = [
    !shouldDisableContextMenuEmoji(message, facts) && 'react',
    !shouldDisableReply(message, facts) && 'reply',
    'more',
  ];

  expect(buildContextMenuForMessage(message, facts).join(' ')).toBe(menu);
  expect(shouldDisableContextMenu(message, facts) ? '' : buttons.filter(Boolean).join(' ')).toBe(bar);
});
