/*
 * Opens real dialogs through `Overlays`, sends them key presses and checks the role or promise
 * with which they close. The table covers the highlight, the arrow keys and writing; two more
 * tests cover stacked dialogs and the countdown. Each test starts with a fresh directory and ends
 * with its dialogs closed.
 */
import type { Type } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { Overlays } from '@ui/overlays';
import { LogoutConfirmationComponent } from './logout-confirmation.component';
import { RegisterConfirmationComponent } from '../sign-in/phone/register-confirmation.component';
import { setUpDirectory } from '../testing/test-directory';
import { UpdateAvailableComponent } from '../update/update-available.component';
import { AccountDialogs } from './account-dialogs.service';
import { AlertType } from './alert-type';
import { GenericConfirmationModalComponent } from './generic-confirmation-modal.component';
import { NoInternetComponent } from './no-internet.component';
import { PhoneNotConnectedComponent } from './phone-not-connected.component';

/**
 * The events bubble because the dialogs listen on the document, and can be cancelled because a
 * handled key is marked by `preventDefault`.
 */
function press(...keys: string[]): void {
  for (const key of keys) {
    // Renders what is pending first, so that a dialog just opened has its buttons when the key
    // looks for them.
    TestBed.tick();
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
  }
}

beforeEach(() => void setUpDirectory());
afterEach(() => {
  TestBed.inject(Overlays).closeAllModal();
  // Stands here and not in the countdown test, so that the real clock comes back even when that
  // test fails.
  vi.useRealTimers();
});

const update = { latestAppDownloadUrl: '' };

// Each row gives a name, the component, its inputs, the keys and the expected role. Writing "o"
// clears the highlight, so the Enter after it presses nothing; a blank on a button focused by an
// arrow key leaves the highlight, and Enter still answers "Yes".
it.each<[string, Type<unknown>, Record<string, unknown>, string[], string]>([
  ['a question', GenericConfirmationModalComponent, {}, ['Enter'], 'Yes'],
  ['a question', GenericConfirmationModalComponent, { isOptionCancelOK: true }, ['ArrowLeft', 'Enter'], 'No'],
  ['a question', GenericConfirmationModalComponent, {}, ['o', ' ', 'k', 'Enter'], 'still open'],
  ['a question', GenericConfirmationModalComponent, {}, ['ArrowRight', 'o', 'Enter'], 'still open'],
  ['a question', GenericConfirmationModalComponent, {}, ['ArrowRight', ' ', 'Enter'], 'Yes'],
  ['the logout', LogoutConfirmationComponent, {}, ['Enter'], 'still open'],
  ['the logout', LogoutConfirmationComponent, {}, ['ArrowLeft', 'Enter'], 'all_devices'],
  ['the logout', LogoutConfirmationComponent, { logoutModalType: 'version' }, ['ArrowRight', 'Enter'], 'current_device'],
  ['the number', RegisterConfirmationComponent, { mobileNumber: '+1' }, ['ArrowLeft', 'Enter'], 'edit'],
  ['an update', UpdateAvailableComponent, update, ['ArrowLeft', 'Enter'], 'logout'],
  ['a mandatory update', UpdateAvailableComponent, { ...update, isUpdateMandatory: true }, ['ArrowLeft', 'Enter'], 'still open'],
  ['a silent phone', PhoneNotConnectedComponent, {}, ['Escape', 'Enter'], 'skip'],
  ['a lost connection', NoInternetComponent, {}, ['Enter', 'Escape'], 'still open'],
])('answers the dialog about %s by keys (%#)', async (_, component, inputs, keys, role) => {
  const overlays = TestBed.inject(Overlays);
  const dialog = overlays.open(component, { inputs, backdropDismiss: false });
  press(...keys);
  await Promise.resolve();
  // The first dismissal settles the role, so this one counts only when no key has closed the
  // dialog before.
  await dialog.dismiss(undefined, 'still open');
  expect((await dialog.didDismiss).role).toBe(role);
});

it('gives a key to the topmost dialog only', async () => {
  const dialogs = TestBed.inject(AccountDialogs);
  void dialogs.confirm('Below', { id: 'below' });
  const above = dialogs.confirm('Above');
  // Both dialogs hear this Enter on the document. The lower one must drop it, since it is not on
  // top.
  press('Enter');
  expect(await above).toBe(true);
  expect(TestBed.inject(Overlays).isModalOpen('below')).toBe(true);
});

it('counts the wait for a new code down, and closes at its end', async () => {
  vi.useFakeTimers();
  // The countdown takes its first second at once, so 45 shows as 44 and the end comes after 44,000
  // ms. At 43,999 the dialog must still be there; one millisecond later it closes.
  const closed = TestBed.inject(AccountDialogs).alert(AlertType.requestLimit, { retryTime: 45 });
  TestBed.tick();
  expect(document.body.textContent).toContain('Please try after 44 seconds');
  await vi.advanceTimersByTimeAsync(43_999);
  expect(TestBed.inject(Overlays).isAnyModalOpen()).toBe(true);
  await vi.advanceTimersByTimeAsync(1);
  await closed;
});
