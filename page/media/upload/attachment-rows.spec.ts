import { TestBed } from '@angular/core/testing';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import type { RelayJson } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { testMessage } from '@db/testing/rows';
import { provideTestDatabase } from '@db/testing/test-database';
import { OutgoingMessages } from '@relay/outgoing/outgoing-messages';
import { AttachmentRows } from './attachment-rows';

it('publishes together what is up, and one that cannot go keeps none of the others', async () => {
  const sent: string[][] = [];
  const send = (messages: RelayJson[]) => {
    const ids = messages.map(({ messageId }) => messageId);
    if (ids.includes('m002')) return Promise.reject(new Error('It is refused'));
    sent.push(ids);
    return Promise.resolve([]);
  };
  TestBed.configureTestingModule({
    providers: [provideTestDatabase(), { provide: OutgoingMessages, useValue: { send } }],
  });
  TestBed.inject(ConversationListModel).addOrUpdate({ id: 'chat', type: 'oneToOne' });
  const rows = [1, 2, 3, 4, 5].map((place) => testMessage(place, { uploadStatus: 'pending' }));
  await TestBed.inject(DbOperationService).messageTable.saveTogether(rows, {});

  const attachmentRows = TestBed.inject(AttachmentRows);
  const publish = (some: RelayJson[]) => Promise.allSettled(some.map((row) => attachmentRows.complete(row, {})));
  const outcomes = [...(await publish(rows.slice(0, 3))), ...(await publish(rows.slice(3)))];
  expect(outcomes.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled', 'fulfilled', 'fulfilled']);
  expect(sent).toEqual([['m001'], ['m003'], ['m004', 'm005']]);
});
