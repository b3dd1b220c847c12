import { GroupCategory, QuoteType, type RelayJson } from '@core/records';
import { testMessage } from '@db/testing/rows';
import { type Addressee, type DeviceDirectory, getPendingTaskTableEntry, recordToRepeat, targetsOf } from './publication-rules';

const text = testMessage(1);
const chatDeletion = testMessage(1, { quoteJson: { quoteType: QuoteType.edited, deleteChat: true } });

describe('who gets a copy', () => {
  const devices: Record<string, string[]> = { me: ['me', 'my-desk', 'my-laptop'], ben: ['ben', 'ben-desk'] };
  const directory: DeviceDirectory = {
    getCurrentUserId: () => 'my-desk',
    getCurrentUserLinkId: () => 'me',
    getLinkedUserIds: (linkId) => devices[linkId] ?? [],
    idListToLinkIdlist: (ids) => Object.keys(devices).filter((linkId) => ids.some((id) => devices[linkId].includes(id))),
  };
  const person = (id: string): Addressee => ({ id, type: 'oneToOne' });
  const group = (groupCategory?: GroupCategory): Addressee => ({
    id: 'group',
    type: 'group',
    groupCategory,
    members: ['me', 'my-desk', 'ben', 'stranger'],
  });
  const wholeGroup = 'ben stranger ben-desk me my-laptop';

  it.each<[string, RelayJson, Addressee, string]>([
    ['a person: their devices, then the other own ones', text, person('ben'), 'ben ben-desk me my-laptop'],
    ['a person who is not in memory', text, person('stranger'), 'stranger me my-laptop'],
    ['oneself', text, person('me'), 'me my-laptop'],
    ['a small group, also members not in memory and devices not yet listed', text, group(GroupCategory.small), wholeGroup],
    ['a group without a category', text, group(), wholeGroup],
    ['a group of a call', text, group(GroupCategory.voip), wholeGroup],
    ['a large group', text, group(GroupCategory.large), 'group'],
    ['a chat deleted for oneself', chatDeletion, person('ben'), 'me my-laptop'],
    ['a large group deleted for oneself', { ...chatDeletion, deleteForOther: false }, group(GroupCategory.large), 'me my-laptop'],
    ['a chat deleted for both', { ...chatDeletion, deleteForOther: true }, person('ben'), 'ben ben-desk me my-laptop'],
  ])('%s', (_, record, conversation, expected) => {
    expect(targetsOf(record, conversation, directory).map(({ id }) => id)).toEqual(expected.split(' '));
  });
});

describe('what a left-over row publishes', () => {
  const edit = { ...text, msg: 'edited' };
  const tombstone = { ...text, msg: 'Message was deleted', quoteJson: { quoteType: QuoteType.deleted } };

  it.each<[string, RelayJson, RelayJson | null, RelayJson | undefined]>([
    ['the message as it is stored now', text, edit, edit],
    ['nothing when the message is gone', text, null, undefined],
    ['a deletion without its text', tombstone, tombstone, { ...tombstone, msg: '' }],
    ['a chat deletion, although its row went with the chat', chatDeletion, null, chatDeletion],
    ['never a chat deletion in place of an ordinary message', text, chatDeletion, undefined],
    ['never an edit whose file is not up yet', text, testMessage(1, { uploadStatus: 'failed' }), undefined],
  ])('%s', (_, sent, stored, expected) => {
    expect(recordToRepeat(getPendingTaskTableEntry(sent, { id: 'ben' }), stored)).toEqual(expected);
  });
});
