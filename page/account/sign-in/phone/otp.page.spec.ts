import { TestBed } from '@angular/core/testing';
import { provideRouter, Router } from '@angular/router';
import { Overlays } from '@ui/overlays';
import { AuthService } from '../../auth/auth.service';
import { setUpDirectory } from '../../testing/test-directory';
import { OtpPage } from './otp.page';

it.each([
  [400, 'alert-incorrect-otp', '123456', false],
  [404, 'alert-otp-expire', '', true],
  [429, 'alert-maximum-attempts', '', true],
  [422, 'alert-session-timeout', '', true],
  [500, 'alert-generic-error', '', false],
])('answers a code refused with %i by "%s"', async (status, alert, codeLeft, beginsAnew) => {
  TestBed.configureTestingModule({ providers: [provideRouter([])] });
  const { backend } = setUpDirectory();
  backend.answer = () => status;
  vi.spyOn(TestBed.inject(AuthService), 'deviceIdEncryption').mockResolvedValue('sealed');
  const navigate = vi.spyOn(TestBed.inject(Router), 'navigateByUrl').mockResolvedValue(true);
  const overlays = TestBed.inject(Overlays);
  const fixture = TestBed.createComponent(OtpPage);
  fixture.detectChanges();
  const field = (fixture.nativeElement as HTMLElement).querySelector('input')!;

  for (const text of ['12345', '123456', '1234567']) {
    field.value = text;
    field.dispatchEvent(new Event('input'));
  }
  await expect.poll(() => overlays.isModalOpen(alert)).toBe(true);
  expect([backend.paths, field.value]).toEqual([['/auth/verify-sms'], codeLeft]);

  await overlays.dismissModal(undefined, alert);
  await expect.poll(() => (beginsAnew ? navigate.mock.calls.length > 0 : document.activeElement === field)).toBe(true);
  expect(navigate.mock.calls.map(([url]) => url)).toEqual(beginsAnew ? ['/auth/welcome'] : []);
});
