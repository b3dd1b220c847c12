import { TestBed } from '@angular/core/testing';
import type { RelayJson } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { testMessage } from '@db/testing/rows';
import { provideTestDatabase } from '@db/testing/test-database';
import { OutgoingMessages } from '@relay/outgoing/outgoing-messages';
import { FileUploadService } from './file-upload.service';
import { UploadBatches } from './upload-batches';
import { WebLinkSender } from './web-link-sender';

it('after a restart, takes up all that was under way in its order, and nothing that has failed', async () => {
  const started: string[] = [];
  const start = ({ messageId }: RelayJson) => started.push(messageId);
  TestBed.configureTestingModule({
    providers: [
      provideTestDatabase(),
      { provide: FileUploadService, useValue: { start } },
      { provide: WebLinkSender, useValue: { start } },
      { provide: OutgoingMessages, useValue: {} },
    ],
  });
  const { messageTable } = TestBed.inject(DbOperationService);
  await messageTable.saveTogether(
    [
      testMessage(4, { messageId: 'first', uploadStatus: 'pending' }),
      testMessage(5, { messageId: 'a link', uploadStatus: 'inProgress' }),
      testMessage(6, { messageId: 'another', uploadStatus: 'pending' }),
      testMessage(7, { messageId: 'failed', uploadStatus: 'failed' }),
      testMessage(8, { messageId: 'sent', uploadStatus: 'completed' }),
      testMessage(9),
    ],
    {},
  );
  await TestBed.inject(UploadBatches).resumeInterrupted();
  expect(started).toEqual(['first', 'a link', 'another']);
});
