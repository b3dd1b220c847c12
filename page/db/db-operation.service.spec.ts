import { TestBed } from '@angular/core/testing';
import { DbOperationService } from './db-operation.service';
import { testMessage } from './testing/rows';
import { provideTestDatabase } from './testing/test-database';

it('stores and reads', async () => {
  TestBed.configureTestingModule({ providers: [provideTestDatabase()] });
  const db = TestBed.inject(DbOperationService);
  await db.messageTable.save(testMessage(1));
  await db.signalTable.commit([{ id: 'a', value: 1 }]);
  expect(await db.messageTable.getPaginatedMessages('chat')).toHaveLength(1);
  expect(await db.clearAllTables()).toBe(true);
  expect(await db.messageTable.getPaginatedMessages('chat')).toHaveLength(0);
});
