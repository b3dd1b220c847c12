import { TestBed } from '@angular/core/testing';
import type { RelayJson } from '@core/records';
import { DbOperationService } from '../db-operation.service';
import { testMessage } from '../testing/rows';
import { provideTestDatabase } from '../testing/test-database';

describe('requests that share a transaction', () => {
  it('still see each other in order, and one at fault fails alone', async () => {
    TestBed.configureTestingModule({ providers: [provideTestDatabase()] });
    const { messageTable } = TestBed.inject(DbOperationService);
    const saveAll = async (records: RelayJson[]) =>
      (await Promise.allSettled(records.map((record) => messageTable.save(record)))).map(({ status }) => status === 'fulfilled');

    await saveAll([testMessage(1), testMessage(2, { msg: 'edited', modifyAt: 9 }), testMessage(2)]);
    expect(await saveAll([testMessage(3), testMessage(4), testMessage(5, { messageId: undefined }), testMessage(6)])).toEqual([
      true,
      true,
      false,
      true,
    ]);
    expect((await messageTable.getAllMessages()).map(({ msg }) => msg)).toEqual([
      'Text 1',
      'edited',
      'Text 3',
      'Text 4',
      'Text 6',
    ]);
  });
});
