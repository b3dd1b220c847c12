import { shouldDisableContextMenu, shouldDisableContextMenuEmoji, shouldDisableReply } from '@chat-thread/core';
import { MessageContentType as Type, PlatformName, QuoteType, type RelayJson } from '@core/records';
import { setPlatformName } from '@core/device/stored-keys';
import { testMessage } from '@db/testing/rows';
import { buildContextMenuForMessage, type MenuFacts, type MenuServices } from './menu-rules';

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
  selectedText: '',
  isDownloaded: false,
  hasFailed: false,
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

beforeEach(() => setPlatformName(PlatformName.linux));

test.each<[string, Partial<RelayJson>, Partial<MenuFacts>, menu: string, bar: string]>([
  ['an own text', {}, own, 'Copy, Forward, Edit, Delete', WHOLE_BAR],
  ['a received text', {}, {}, 'Copy, Forward, Mark as unread', WHOLE_BAR],
  [
    'the text that is marked unread, partly selected',
    {},
    { isMarkedUnread: true, selectedText: 'Hell' },
    'Copy, Copy selection, Forward',
    WHOLE_BAR,
  ],
  ["a member's text, for a member", {}, { isGroup: true, ...withInfo }, 'Copy, Forward, Message info, Mark as unread', WHOLE_BAR],
  ['a received root, in its thread', {}, { isShownRoot: true }, 'Copy, Forward', WHOLE_BAR],
  ["a member's text, for an admin", {}, admin, 'Copy, Forward, Mark as unread, Delete', WHOLE_BAR],
  ["a peer's text, which has no receipts to show", {}, withInfo, 'Copy, Forward, Mark as unread', WHOLE_BAR],
  ["a peer's note", { contentType: Type.note, msg: '' }, {}, 'Forward, Mark as unread, Delete', WHOLE_BAR],
  [
    'an own text, where notes can be written',
    {},
    { ...own, hasNoteEntry: true },
    'Copy, Forward, Edit, Add to note, Delete',
    WHOLE_BAR,
  ],
  ['an own note', { contentType: Type.note, msg: '' }, own, 'Forward, Delete', WHOLE_BAR],
  [
    'an own forwarded link',
    forwardedLink,
    { ...own, ...withInfo },
    'Copy, Copy link, Forward, Edit, Message info, View original, Delete',
    WHOLE_BAR,
  ],
  [
    'an own text in a restricted group',
    {},
    { ...own, isGroup: true, isRestrictedGroup: true },
    'Copy, Forward, Delete',
    'react more',
  ],
  ['an own text after leaving or blocking', {}, { ...own, isCutOff: true }, 'Copy, Forward', 'more'],
  ["a member's text, for an admin who has left", {}, { ...admin, isCutOff: true }, 'Copy, Forward', 'more'],
  [
    'a picture that was saved',
    picture,
    { isDownloaded: true },
    'Forward, Download again, Show in Folder, Mark as unread',
    WHOLE_BAR,
  ],
  ['a picture that failed to load', picture, { hasFailed: true }, 'Forward, Mark as unread', WHOLE_BAR],
  [
    'a picture that is tried again after it failed',
    { ...picture, errorOccured: true },
    {},
    'Forward, Download, Mark as unread',
    WHOLE_BAR,
  ],
  ['a failed upload', { contentType: Type.image, uploadStatus: 'failed' }, { ...own, ...withInfo }, 'Delete', 'more'],
  ['a deleted message', deleted, own, '', ''],
  ['a deleted message in a group with receipts', deleted, { ...own, ...admin, ...withInfo }, 'Message info', 'more'],
  ['an own call', { contentType: Type.call }, { ...own, ...admin, ...withInfo }, '', ''],
  ["a member's call, for an admin", { contentType: Type.call }, { ...admin, ...withInfo }, 'Delete', ''],
  ['a system message, for an admin', { contentType: Type.systemMessage }, admin, '', ''],
])('menu and hover bar of %s', (_name, fields, given, menu, bar) => {
  const message = testMessage(1, { contentType: Type.text, msg: 'Hello', ...fields });
  const facts = { ...RECEIVED_FROM_PEER, ...given };
  const buttons = [
    !shouldDisableContextMenuEmoji(message, facts) && 'react',
    !shouldDisableReply(message, facts) && 'reply',
    'more',
  ];

  const entries = buildContextMenuForMessage(message, facts, {} as MenuServices);
  expect(entries.map(({ label }) => label).join(', ')).toBe(menu);
  expect(shouldDisableContextMenu(message, facts) ? '' : buttons.filter(Boolean).join(' ')).toBe(bar);
});
