import { TestBed } from '@angular/core/testing';
import { contextMenuRequestFor } from './context-menu';
import { attachGlobalFileDropGuards } from './file-drop-guards';

function render(html: string): Element {
  const host = document.body.appendChild(document.createElement('div'));
  host.innerHTML = html;
  onTestFinished(() => host.remove());
  return host.querySelector('#target') ?? host;
}

it.each([
  [
    '<a class="web-link" href="https://a.test/"><b id="target">a.test</b></a>',
    false,
    { value: 'web-link', message: 'https://a.test/' },
  ],
  ['<span id="target">text</span>', false, { value: 'chat', isTextSelected: false }],
  ['<span id="target">text</span>', true, { value: 'chat', isTextSelected: true }],
  ['<div contenteditable="true"><p id="target">wrd</p></div>', true, { value: 'text-area', suggestionList: [...'abcde'] }],
  ['<input type="search" id="target">', false, { value: 'text-area' }],
  ['<input type="checkbox" id="target">', false, { value: 'other' }],
])('asks for the right menu on %s', (html, isSelected, request) => {
  const target = render(html);
  getSelection()?.removeAllRanges();
  if (isSelected) getSelection()?.selectAllChildren(target);
  const spellChecker = { isWordMisspelled: () => true, getSpellCheckerSuggestions: () => [...'abcdefgh'] };
  expect(contextMenuRequestFor(target, spellChecker)).toEqual(request);
});

it('selects the misspelt word that was clicked, for a suggestion to take its place, and none that a paste could cost', () => {
  const paragraph = render('<div contenteditable="true"><p id="target">Hello wrold’s again</p></div>');
  const spellChecker = {
    isWordMisspelled: () => true,
    getSpellCheckerSuggestions: (word: string) => (word === 'wrold’s' ? ['world’s'] : []),
  };
  const clickAt = (caret: number) => {
    getSelection()?.collapse(paragraph.firstChild, caret);
    return [contextMenuRequestFor(paragraph, spellChecker).suggestionList?.join(), String(getSelection())];
  };
  expect([5, 6, 13, 16].map(clickAt)).toEqual([
    ['', ''],
    ['world’s', 'wrold’s'],
    ['world’s', 'wrold’s'],
    ['', ''],
  ]);
});

it.each([
  ['Files', 'true', 'copy', true],
  ['Files', 'false', 'none', true],
  ['text/plain', 'false', 'move', false],
])('lets %s dropped on a zone that says %s have the effect %s', (type, zone, effect, isPrevented) => {
  TestBed.runInInjectionContext(attachGlobalFileDropGuards);
  const dataTransfer = { types: [type], dropEffect: 'move' };
  const drop = Object.assign(new Event('drop', { bubbles: true, cancelable: true }), { dataTransfer });
  render(`<div data-file-drop-zone="${zone}"><p id="target"></p></div>`).dispatchEvent(drop);
  expect([dataTransfer.dropEffect, drop.defaultPrevented]).toEqual([effect, isPrevented]);
});
