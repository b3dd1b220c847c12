/*
 * Runs a chat's deletion with the dialog already answered "Yes", and checks who holds the keyboard
 * afterwards.
 */
import { MessageDeletionService } from '@relay/incoming/message-deletion.service';
import { TestDesktop } from '@relay/incoming/testing/test-desktop';
import { KeyboardOwner } from '@ui/keyboard';
import { Overlays } from '@ui/overlays';
import { ChatDeleteService } from './chat-delete.service';

test.each([true, false])('the end of a deletion frees the keyboard only for whoever has waited for it (%s)', async (waits) => {
  const desk = await TestDesktop.start();
  await desk.receive(desk.message());
  const keyboard = desk.get(KeyboardOwner);
  const didDismiss = Promise.resolve({ role: 'Yes', data: { deleteForOther: false } });
  vi.spyOn(desk.get(Overlays), 'open').mockReturnValue({ didDismiss } as never);
  vi.spyOn(desk.get(MessageDeletionService), 'finishChatDeletion').mockImplementation(() => {
    // A key pressed while the deletion still runs shows that the user has moved on. The claim made
    // at its start then no longer counts, and mayMove must stay false after the withdrawal.
    if (!waits) document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true }));
    keyboard.withdraw();
    return Promise.resolve();
  });
  expect(await desk.get(ChatDeleteService).deleteChat(desk.conversation('ben')!)).toBe(true);
  expect(keyboard.mayMove()).toBe(waits);
});
