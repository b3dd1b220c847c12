import { ChangeDetectionStrategy, Component, input } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { KeyboardOwner } from '../keyboard';
import { Alerts, Menus, Overlays, Toasts } from '.';

@Component({ changeDetection: ChangeDetectionStrategy.OnPush, template: '<h2>{{ text() }}</h2><button>OK</button>' })
class Question {
  readonly text = input('');
}

@Component({ selector: 'app-field', changeDetection: ChangeDetectionStrategy.OnPush, template: '<input />' })
class Field {}

const textsOf = (selector: string) => [...document.querySelectorAll(selector)].map((element) => element.textContent.trim());
const pressEscape = (on: Element | null = document.body) =>
  on?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', keyCode: 27, bubbles: true, cancelable: true }));

afterEach(() => vi.useRealTimers());

it('closes one overlay for each Escape, the topmost first', async () => {
  const overlays = TestBed.inject(Overlays);
  const dialog = overlays.open(Question, { id: 'question', inputs: { text: 'Sure?' } });
  const choice = TestBed.inject(Menus).choose(document.body, [{ label: 'Copy', value: 'copy' }]);
  TestBed.tick();
  const nameOf = (id: string) => document.querySelector(`#${id} [role="dialog"]`)?.getAttribute('aria-labelledby');
  expect(textsOf(`#${nameOf('question')}`)).toEqual(['Sure?']);

  pressEscape(document.querySelector('.vm-menu__item'));
  expect(await choice).toBeUndefined();
  expect(overlays.isModalOpen('question')).toBe(true);

  pressEscape();
  expect(await dialog.didDismiss).toEqual({ role: 'escape' });
  expect(overlays.isAnyModalOpen()).toBe(false);
});

it('gives the keyboard back to what was used before, unless the person was still writing in the dialog', async () => {
  TestBed.inject(KeyboardOwner);
  const before = document.body.appendChild(document.createElement('textarea'));
  for (const [key, isGivenBack] of [
    ['a', false],
    ['Enter', true],
  ] as const) {
    before.focus();
    const dialog = TestBed.inject(Overlays).open(Field);
    TestBed.tick();
    const field = document.querySelector<HTMLElement>('app-field input')!;
    field.focus();
    field.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
    await dialog.dismiss();
    expect(document.activeElement === before).toBe(isGivenBack);
  }
  before.remove();
});

it('lets a guard refuse by role, and stays closable after a guard has thrown', async () => {
  const overlays = TestBed.inject(Overlays);
  const canDismiss = (_: unknown, role?: string) => (role === 'broken' ? Promise.reject(new Error('no')) : role === 'done');
  const dialog = overlays.open(Question, { id: 'guarded', canDismiss });
  await expect(dialog.dismiss(undefined, 'broken')).rejects.toThrow('no');
  expect(await overlays.dismissModal('escape', 'guarded')).toBe(false);
  expect(await overlays.dismissModal('done', 'guarded')).toBe(true);

  overlays.open(Question, { canDismiss });
  overlays.closeAllModal();
  expect(overlays.stack()).toEqual([]);
});

it('keeps an alert back until the person pauses in their writing', async () => {
  vi.useFakeTimers();
  const [alerts, overlays] = [TestBed.inject(Alerts), TestBed.inject(Overlays)];
  const editor = document.body.appendChild(document.createElement('textarea'));
  const write = () => editor.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true }));
  write();
  const alert = alerts.present({ message: 'Not sent' });
  await vi.advanceTimersByTimeAsync(900);
  write();
  await vi.advanceTimersByTimeAsync(900);
  expect(overlays.stack()).toEqual([]);

  await vi.advanceTimersByTimeAsync(200);
  TestBed.tick();
  expect(textsOf('app-alert button')).toEqual(['OK']);
  overlays.closeAllModal();
  await alert;
  editor.remove();
});

it('makes way for something else only where nobody fills a form', () => {
  const overlays = TestBed.inject(Overlays);
  const form = overlays.open(Question, { isForm: true });
  overlays.open(Question);
  expect([overlays.makeWay(), overlays.stack().length]).toEqual([false, 2]);
  void form.dismiss();
  expect([overlays.makeWay(), overlays.stack().length]).toEqual([true, 0]);
});

it('keeps the three newest toasts, each for its own time, and none twice', () => {
  vi.useFakeTimers();
  const toasts = TestBed.inject(Toasts);
  for (const text of 'abcdd') toasts.presentToast(text, text === 'c' ? 1000 : 5000);
  TestBed.tick();
  expect(textsOf('.vm-toast')).toEqual(['d', 'c', 'b']);
  vi.advanceTimersByTime(1000);
  TestBed.tick();
  expect(textsOf('.vm-toast')).toEqual(['d', 'b']);

  // The browser says "enter" too when a toast appears where the pointer rests, and that must not keep it there for ever.
  const [newest, oldest] = document.querySelectorAll('.vm-toast');
  newest.dispatchEvent(new MouseEvent('mouseenter'));
  oldest.dispatchEvent(new MouseEvent('mousemove'));
  vi.advanceTimersByTime(5000);
  TestBed.tick();
  expect(textsOf('.vm-toast')).toEqual(['b']);
});
