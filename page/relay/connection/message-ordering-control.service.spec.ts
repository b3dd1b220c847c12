import { provideHttpClient } from '@angular/common/http';
import { HttpTestingController, provideHttpClientTesting } from '@angular/common/http/testing';
import { TestBed } from '@angular/core/testing';
import { generateMessageOrderId } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { testMessage } from '@db/testing/rows';
import { provideTestDatabase } from '@db/testing/test-database';
import { MessageOrderingControlService } from './message-ordering-control.service';

describe('MessageOrderingControlService', () => {
  let service: MessageOrderingControlService;
  let messages: DbOperationService['messageTable'];

  const requestWith = (cid: number) =>
    vi.waitFor(() => TestBed.inject(HttpTestingController).expectOne(`/v2/messaging/sequence?cid=${cid}`), 45_000);

  beforeEach(() => {
    TestBed.configureTestingModule({ providers: [provideTestDatabase(), provideHttpClient(), provideHttpClientTesting()] });
    service = TestBed.inject(MessageOrderingControlService);
    messages = TestBed.inject(DbOperationService).messageTable;
  });

  afterEach(() => localStorage.clear());

  it('asks the back end once at a first start, and hands out ids in the order of the calls', async () => {
    const ids = Promise.all([service.getMaxSequenceId(), service.getMaxSequenceId()]);
    (await requestWith(0)).flush({ success: { sequence_id: 40 } });
    expect(await ids).toEqual([41, 42]);
  });

  it('goes on above the stored messages when the stored maximum lags behind', async () => {
    localStorage.setItem('max_sequence_id', '5');
    await messages.save(testMessage(9));
    expect(await service.getMaxSequenceId()).toBe(10);
  });

  it('moves every message above a lower value of the back end down to it', async () => {
    await Promise.all(Array.from({ length: 60 }, (_, index) => messages.save(testMessage(91 + index))));
    const fetched = service.fetchSequence();
    (await requestWith(150)).flush({ success: { sequence_id: 100 } });
    await fetched;

    for (const { createAt, sequenceId, sortingId } of await messages.getAllMessages()) {
      expect([sequenceId, sortingId]).toEqual([createAt, `chat_${generateMessageOrderId(Math.min(createAt, 100), createAt)}`]);
    }
    expect(await service.getMaxSequenceId()).toBe(101);
  });

  it('is not set back by an answer that messages have overtaken', async () => {
    service.setMaxSequenceId(100);
    const fetched = service.fetchSequence();
    const request = await requestWith(100);
    service.setMaxSequenceId(130);
    request.flush({ success: { sequence_id: 100 } });
    await fetched;
    expect(await service.getMaxSequenceId()).toBe(131);
  });
});
