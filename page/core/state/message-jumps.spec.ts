import { TestBed } from '@angular/core/testing';
import { MessageJumps } from './message-jumps';

it('forgets a jump that no view took once its thread is opened anew, and keeps the others', () => {
  const jumps = TestBed.inject(MessageJumps);
  const root = (messageId: string) => ({ messageId, conversationRefId: 'chat' });
  jumps.fetchAndScrollToMessage({ ...root('A'), threadId: 'A' });
  jumps.showInThread(root('A'), 'reply in A');
  jumps.showInThread(root('B'), 'reply in B');
  jumps.showInThread(root('A'));
  expect(jumps.consumeFetchAndScrollRequests(() => true).map(({ message }) => message.messageId)).toEqual(['A', 'reply in B']);
});
