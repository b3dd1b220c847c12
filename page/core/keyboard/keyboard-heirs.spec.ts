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

test.each<[string, string, () => void, string]>([
  ['what was moved keeps it', 'retry', () => element('column').append(element('retry')), 'retry'],
  ['what has gone leaves it to what lies around', 'retry', () => element('retry').remove(), 'editor'],
  [
    'a place that is no longer in use gives it up',
    'editor',
    () => {
      closed = 'column';
      element('editor').blur();
    },
    'row',
  ],
  [
    'a click beside everything leaves it to nobody until the next letter',
    'editor',
    () => {
      element('words').dispatchEvent(new Event('pointerdown', { bubbles: true }));
      element('editor').blur();
      element('words').dispatchEvent(new Event('pointerup', { bubbles: true }));
    },
    '',
  ],
])('%s', async (_, holder, lose, heir) => {
  element(holder).focus();
  lose();
  await Promise.resolve();
  expect(document.activeElement?.id).toBe(heir);
  document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true }));
  expect(document.activeElement?.id).toBe(heir || holder);
});
