import { ChangeDetectionStrategy, Component, DestroyRef, signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { FocusOnShow } from '@ui/focus-on-show';
import { Overlays } from '@ui/overlays';
import { KeyDispatcher, KeyRank } from '.';

@Component({ changeDetection: ChangeDetectionStrategy.OnPush, template: '' })
class Blank {}

@Component({
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [FocusOnShow],
  template: '@if (isOpen()) { <input appFocusOnShow (keydown)="keys.push($event.key)" /> }',
})
class Drawer {
  readonly isOpen = signal(false);
  readonly keys: string[] = [];
}

let asked: string[];

function listen(rank: KeyRank, takes: boolean): () => void {
  const handler = () => {
    asked.push(KeyRank[rank]);
    return takes;
  };
  return TestBed.inject(KeyDispatcher).register(rank, handler, TestBed.inject(DestroyRef));
}

/** Answers who was asked. */
function press(key: string, target: Element = document.body, more: KeyboardEventInit = {}): string[] {
  asked = [];
  target.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...more }));
  return asked;
}

it('asks by rank until one takes the key', () => {
  listen(KeyRank.Page, true);
  const leaveColumn = listen(KeyRank.Column, true);
  listen(KeyRank.FocusMode, false);
  expect(press('Escape')).toEqual(['FocusMode', 'Column']);
  leaveColumn();
  expect(press('Escape')).toEqual(['FocusMode', 'Page']);
});

it('keeps keys from the page while a dialog is open, the Escape that closes it included', () => {
  listen(KeyRank.Page, true);
  listen(KeyRank.Overlay, false);
  TestBed.inject(Overlays).open(Blank);
  expect(press('ArrowDown')).toEqual(['Overlay']);
  expect(press('Escape')).toEqual([]);
  expect(press('Escape')).toEqual(['Overlay', 'Page']);
});

it('leaves a text field its letters and its composition', () => {
  listen(KeyRank.Page, true);
  const field = document.body.appendChild(document.createElement('input'));
  expect(press('k', field)).toEqual([]);
  expect(press('Enter', field, { isComposing: true })).toEqual([]);
  expect(press('k', field, { ctrlKey: true })).toEqual(['Page']);
  field.remove();
});

it('hands a key to what the press before it has opened, though that is not drawn yet', () => {
  listen(KeyRank.Page, false);
  const { isOpen, keys } = TestBed.createComponent(Drawer).componentInstance;
  isOpen.set(true);
  expect(press('Enter')).toEqual(['Page']);
  expect(keys).toEqual(['Enter']);
});
