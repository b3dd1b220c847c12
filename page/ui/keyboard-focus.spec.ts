import { TestBed } from '@angular/core/testing';
import { KeyboardFocus } from './keyboard-focus';

const press = (target: Element, key: string, more: KeyboardEventInit = {}) =>
  target.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, ...more }));

test.each<[string, string, (field: Element) => void, boolean]>([
  ['letters', 'textarea', (field) => press(field, 'a'), false],
  ['Enter, which sends', 'textarea', (field) => press(field, 'Enter'), false],
  ['a click into it', 'textarea', (field) => field.dispatchEvent(new MouseEvent('click', { bubbles: true })), false],
  ['Enter, which ends a form', 'input', (field) => press(field, 'Enter'), true],
  ['Escape', 'textarea', (field) => press(field, 'Escape'), true],
  ['a click elsewhere', 'textarea', () => document.body.click(), true],
  ['a command', 'textarea', () => TestBed.inject(KeyboardFocus).release(), true],
])('after %s, a %s that goes frees the keyboard or not', (_, tag, act, isFree) => {
  const focus = TestBed.inject(KeyboardFocus);
  const field = document.body.appendChild(document.createElement(tag));
  press(field, 'H');
  act(field);
  field.remove();
  expect(focus.mayMove()).toBe(isFree);

  press(document.body, 'i');
  press(document.body, 'Enter');
  expect(focus.mayMove()).toBe(isFree);
  press(document.body, 'Tab');
  expect(focus.mayMove()).toBe(true);
});
