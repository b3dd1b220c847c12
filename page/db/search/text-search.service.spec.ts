/*
 * Runs the search service against a test database, from stored rows to the hits it answers. Each
 * test starts with a newly configured test bed, writes through the tables of the database service
 * and compares ids or numbers. Writes that follow a first search check that indexes already in use
 * keep up with the store.
 */
import { TestBed } from '@angular/core/testing';
import { getUserInformationFromUserObject as user, MessageContentType } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { DbOperationService } from '../db-operation.service';
import { toStoredMessage } from '../worker/message-places';
import { testMessage } from '../testing/rows';
import { provideTestDatabase } from '../testing/test-database';
import { MOST_HITS } from './message-search';
import { TextSearchService } from './text-search.service';

describe('TextSearchService', () => {
  let db: DbOperationService;
  let search: TextSearchService;
  const found = async (text: string) => (await search.searchMessageByText(text)).map(({ sequenceId }) => sequenceId);

  beforeEach(() => {
    TestBed.configureTestingModule({ providers: [provideTestDatabase()] });
    db = TestBed.inject(DbOperationService);
    search = TestBed.inject(TextSearchService);
  });
  // `localStorage` outlives the test bed, so what one test leaves there would reach the next.
  afterEach(() => localStorage.clear());

  // Words match by their beginnings and in any order, but within one message: 'ca' begins "café"
  // and "cat", 'afe' begins nothing, and 'meet cat' has its words in messages 1 and 2. The numbers
  // come newest first.
  it.each([
    ['ca', [2, 1]],
    ['CAFE', [1]],
    ['noon meet', [1]],
    ['meet cat', []],
    ['afe', []],
    ['kat', []],
    ['caterpillar', [2]],
    ['berg', [3]],
    ['東京', [4]],
    ['タワー', [4]],
    ['hauptstrasse', [6]],
    ['غدا الايطالي', [6]],
    ['שלום', [6]],
    ['?!', []],
    ['👍', [8, 7]],
    ['❤', [7]],
    ['🎂', []],
    ['+49170 123-4567', [7]],
    ['1701234567', [7]],
    ['4567 170', [7]],
    ['1249 euro', [8]],
    ['DE89370400440532013000', [8]],
    ['👍🏽 email oneil', [8]],
    ['Wi-Fi wlankabel', [8]],
  ])('finds "%s" in %j', async (text, expected) => {
    // Message 3 holds only the id `u1`. 'berg' matches through the name that is put in its place
    // while indexing.
    await db.userTable.save(user({ id: 'u1', fullName: 'Ana Berg' }));
    // The fifth text is undefined on purpose: a row without text must not end the indexing of
    // those after it. In the seventh, "+49 (170) 1234 567" is also indexed as 491701234567,
    // 1701234567 and 1234567, so the number is found with or without its country code.
    const texts = [
      '**Meeting** at the café, noon',
      'The **cat**erpillar',
      'Hello @[u1]',
      '明日は東京タワーに行きます',
      undefined as never,
      'Hauptstraße, نلتقي غدًا في المطعم الإيطالي, שָׁלוֹם',
      'Danke👍🏽❤️ +49 (170) 1234 567, or 4567',
      '1.249 Euro to DE89 3704 0044 0532 0130 00 👍, by e-mail: wifi, WLAN-Kabel, O’Neil',
    ];
    await db.messageTable.bulkPut(texts.map((msg, place) => testMessage(place + 1, { msg })));
    expect(await found(text)).toEqual(expected);
  });

  it('follows new, edited and deleted messages, and a note that is deleted', async () => {
    const note = testMessage(9, { contentType: MessageContentType.note, contentJson: { title: 'Plan', details: 'Buy apples' } });
    for (const message of [testMessage(1, { msg: 'apple' }), testMessage(2, { msg: 'apple' }), note])
      await db.messageTable.save(message);
    // Built before the changes below, so that these have to reach indexes that exist already.
    await search.buildIndexes();
    expect(await search.searchNotesByText('app pla')).toMatchObject([{ messageId: note.messageId }]);

    await db.messageTable.save(testMessage(3, { msg: 'apple' }));
    await db.messageTable.updateFieldsInMessageDB({ messageId: 'm001', msg: 'pear' });
    await db.deleteSingleMessage('m002');
    // The same id as the note, now as an ordinary message: it has to leave the index of notes.
    await db.messageTable.save(testMessage(9, { msg: '' }));
    expect([await found('app'), await found('pear'), await search.searchNotesByText('app')]).toEqual([[3], [1], []]);
  });

  it('answers the newest of very many, and older ones once those are deleted', async () => {
    // With 200 as `MOST_HITS`, messages 1 to 200 are in 'older' and 201 to 600 in 'chat'.
    const count = 3 * MOST_HITS;
    const inChat = (number: number) => ({ conversationRefId: number > MOST_HITS ? 'chat' : 'older' });
    await db.messageTable.bulkPut(
      Array.from({ length: count }, (_, place) => toStoredMessage(testMessage(place + 1, inChat(place + 1)))),
    );
    const downFrom = (newest: number) => Array.from({ length: MOST_HITS }, (_, place) => newest - place);
    expect(await found('te')).toEqual(downFrom(count));

    await db.messageTable.deleteMessageByConvRefId('chat');
    // An index that still names the 400 deleted rows has to read on past two empty batches before
    // it comes to 200 down to 1.
    expect(await found('te')).toEqual(downFrom(MOST_HITS));
  });

  it('finds each person once, apart by the address book, and follows new people and renamed groups', async () => {
    // Two registrations of one person, joined by the link id. The one with `hasInContact` 1 weighs
    // more and is the one answered.
    await db.userTable.bulkPut([
      user({ id: 'a-desktop', linkId: 'ana', fullName: 'Ana' }),
      user({ id: 'ana', fullName: 'Ana', hasInContact: 1 }),
    ]);
    await db.conversationTable.bulkPut([
      { id: 'g', contactType: 'group', name: 'Anglers', membersLinkIds: ['andy'] },
      { id: 'ana', contactType: 'oneToOne', fullName: 'Ana' },
    ]);
    expect(await search.searchContactsByText('an', false)).toMatchObject([{ id: 'ana' }]);
    expect(await search.searchGroupsByText('an')).toMatchObject([{ id: 'g' }]);

    await db.userTable.bulkPut([user({ id: 'andy-desktop', linkId: 'andy', fullName: 'Andy' })]);
    await db.conversationTable.updateFieldsInConvoDB({ id: 'g', name: 'Rowers' });
    // The hit carries the link id, not 'andy-desktop', and the group's new name, since group names
    // are looked up at each search.
    expect(await search.searchContactsByText('an', true)).toMatchObject([{ id: 'andy', groupNames: ['Rowers'] }]);
    expect(await search.searchGroupsByText('an')).toEqual([]);

    await db.userTable.bulkPut(['Maria Costa', "Maria M'Bala"].map((fullName) => user({ id: fullName, fullName })));
    // In "Maria Costa" both words of the query begin "Maria". The other name holds the query as
    // written, so it comes first despite the alphabet.
    expect(await search.searchContactsByText('maria m', true)).toMatchObject([{ id: "Maria M'Bala" }, { id: 'Maria Costa' }]);
    expect(await search.searchContactsByText('mbala maria', true)).toHaveLength(1);
  });

  it('keeps nothing of an account that has signed out', async () => {
    await db.userTable.save(user({ id: 'ana', fullName: 'Ana' }));
    // This search builds the index, so there is something to forget afterwards.
    expect(await search.searchContactsByText('an', true)).toHaveLength(1);
    TestBed.inject(DataShareService).init();
    await db.clearAllTables();
    expect(await search.searchContactsByText('an', true)).toEqual([]);
  });
});
