import { DestroyRef } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { KeyboardHeirs } from '.';

const HTML = `
  <div id="column"><input id="editor"><button id="retry"></button><p id="words"></p></div>
  <div id="list"><button id="row"></button></div>`;
const element = (id: string) => document.getElementById(id)!;
let closed: string;

beforeEach(() => {
  document.body.innerHTML = HTML;
  closed = '';
  const heirs = TestBed.inject(KeyboardHeirs);
  for (const [place, goal] of [
    ['list', 'row'],
    ['column', 'editor'],
  ]) {
    const heir = { place: element(place), isOpen: () => closed !== place, take: () => element(goal).focus() };
    heirs.register(heir, TestBed.inject(DestroyRef));
  }
});
afterEach(() => document.body.replaceChildren());

// Of what is moved, hidden or removed, a browser takes the keyboard first.
test.each<[string, string, (holder: HTMLElement) => void, string]>([
  ['what is moved keeps it', 'retry', (holder) => [holder.blur(), element('column').append(holder)], 'retry'],
  ['what goes leaves it to what lies around', 'retry', (holder) => [holder.blur(), holder.remove()], 'editor'],
  ['a place that is no longer in use gives it up', 'editor', (holder) => [holder.blur(), (closed = 'column')], 'row'],
  [
    'a click beside everything leaves it to nobody until the next letter',
    'editor',
    (holder) => {
      element('words').dispatchEvent(new Event('pointerdown', { bubbles: true }));
      holder.blur();
      element('words').dispatchEvent(new Event('pointerup', { bubbles: true }));
    },
    '',
  ],
])('%s', async (_, id, lose, heir) => {
  const holder = element(id);
  holder.focus();
  lose(holder);
  await new Promise((resolve) => setTimeout(resolve));
  expect(document.activeElement?.id).toBe(heir);
  document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true }));
  expect(document.activeElement?.id).toBe(heir || id);
});
