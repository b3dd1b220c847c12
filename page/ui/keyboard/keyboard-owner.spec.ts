import { ChangeDetectionStrategy, Component, DestroyRef, signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { FocusOnShow } from '../focus-on-show';
import { Overlays } from '../overlays';
import { KeyboardOwner, ShortcutRank } from '.';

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

const element = (id: string) => document.getElementById(id)!;
const endOfTask = () => new Promise((resolve) => setTimeout(resolve));
let keyboard: KeyboardOwner;
let asked: string[];

function listen(rank: ShortcutRank, takes: boolean, owner = TestBed.inject(DestroyRef)): void {
  const handler = () => {
    asked.push(ShortcutRank[rank]);
    return takes;
  };
  keyboard.addShortcut(rank, handler, owner);
}

/** Answers who was asked. */
function press(key: string, target: Element = document.body, more: KeyboardEventInit = {}): string[] {
  asked = [];
  target.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...more }));
  return asked;
}

beforeEach(() => void (keyboard = TestBed.inject(KeyboardOwner)));
afterEach(() => document.body.replaceChildren());

describe('a key', () => {
  it('asks by rank until one takes it', () => {
    listen(ShortcutRank.Page, true);
    const column = TestBed.createComponent(Blank);
    listen(ShortcutRank.Column, true, column.debugElement.injector.get(DestroyRef));
    listen(ShortcutRank.FocusMode, false);
    expect(press('Escape')).toEqual(['FocusMode', 'Column']);
    column.destroy();
    expect(press('Escape')).toEqual(['FocusMode', 'Page']);
  });

  it('stays away from the page while a dialog is open, the Escape that closes it included', () => {
    listen(ShortcutRank.Page, true);
    listen(ShortcutRank.Overlay, false);
    TestBed.inject(Overlays).open(Blank);
    expect(press('ArrowDown')).toEqual(['Overlay']);
    expect(press('Escape')).toEqual([]);
    expect(press('Escape')).toEqual(['Overlay', 'Page']);
  });

  it('is left to a text field if it writes there', () => {
    listen(ShortcutRank.Page, true);
    const field = document.body.appendChild(document.createElement('input'));
    expect(press('k', field)).toEqual([]);
    expect(press('@', field, { altKey: true })).toEqual([]);
    expect(press('k', field, { ctrlKey: true })).toEqual(['Page']);
  });

  it('is heard by nobody while an input method composes with it', () => {
    listen(ShortcutRank.Page, true);
    const field = document.body.appendChild(document.createElement('input'));
    const heard = vi.fn();
    field.addEventListener('keydown', heard);
    expect(press('Enter', field, { isComposing: true })).toEqual([]);
    expect(heard).not.toHaveBeenCalled();
  });

  it('sends no draft that the Enter before it has brought up, and is good for all else', () => {
    listen(ShortcutRank.Page, false);
    // The time of an event counts from 1970 here.
    const clock = vi.spyOn(performance, 'now').mockImplementation(Date.now);
    const click = () => document.body.dispatchEvent(new Event('pointerdown', { bubbles: true }));
    const pressAfter = (...presses: (() => unknown)[]) => {
      for (const press of presses) press();
      keyboard.bringUpDraft();
      return press('Enter');
    };
    const enter = () => press('Enter');
    expect(pressAfter(enter)).toEqual(['Page']);
    document.body.appendChild(document.createElement('input')).focus();
    expect(pressAfter(enter)).toEqual([]);
    keyboard.bringUpDraft();
    expect(press('Enter', document.body, { repeat: true })).toEqual([]);
    expect(press('Enter', document.body, { repeat: true })).toEqual([]);
    expect(press('Enter')).toEqual([]);
    expect(press('Enter')).toEqual(['Page']);
    expect(pressAfter(enter, click)).toEqual(['Page']);
    expect(pressAfter(enter, () => press('Escape'))).toEqual(['Page']);
    press('Enter');
    clock.mockReturnValueOnce(Date.now() - 1000);
    keyboard.bringUpDraft();
    expect(press('Enter')).toEqual(['Page']);
    keyboard.bringUpDraft();
    // The page is busy, and hears of the press long after it.
    clock.mockImplementation(() => Date.now() + 5000);
    expect(press('Enter')).toEqual([]);
    clock.mockRestore();
  });

  it('presses a button, if it is a blank, only where a key has led to that, and not amid words', () => {
    const button = document.body.appendChild(document.createElement('button'));
    const isPressed = () => button.dispatchEvent(new KeyboardEvent('keydown', { key: ' ', bubbles: true, cancelable: true }));
    for (const type of ['pointerdown', 'pointerup']) document.body.dispatchEvent(new Event(type, { bubbles: true }));
    button.focus();
    press('w', button, { ctrlKey: true });
    expect(isPressed()).toBe(false);
    press('Tab', button);
    expect(isPressed()).toBe(true);
    press('a', button);
    expect(document.activeElement).toBe(document.body);
  });

  it('goes to what the press before it has opened, though that is not drawn yet', () => {
    listen(ShortcutRank.Page, false);
    const { isOpen, keys } = TestBed.createComponent(Drawer).componentInstance;
    isOpen.set(true);
    expect(press('Enter')).toEqual(['Page']);
    expect(keys).toEqual(['Enter']);
  });
});

describe('a lost keyboard', () => {
  let closed: string;

  beforeEach(() => {
    document.body.innerHTML = `
      <div id="column">
        <input id="editor"><button id="retry"></button><p id="words"></p>
        <div id="note"><input id="title"><button id="cross"></button></div>
      </div>
      <div id="list"><button id="row"></button></div>`;
    closed = '';
    for (const [place, goal] of [
      ['list', 'row'],
      ['column', 'editor'],
      ['note', 'title'],
    ]) {
      const target = {
        place: element(place),
        isText: goal !== 'row',
        isOpen: () => closed !== place,
        take: () => element(goal).focus(),
      };
      keyboard.addTarget(target, TestBed.inject(DestroyRef));
    }
  });

  const clickBeside = (holder: HTMLElement) => {
    element('words').dispatchEvent(new Event('pointerdown', { bubbles: true }));
    holder.blur();
    element('words').dispatchEvent(new Event('pointerup', { bubbles: true }));
  };
  // Of what is moved, hidden or removed, a browser takes the keyboard first.
  test.each<[string, string, (holder: HTMLElement) => void, string]>([
    ['stays with what is moved', 'retry', (holder) => [holder.blur(), element('column').append(holder)], 'retry'],
    ['goes from what is removed to what lies around', 'retry', (holder) => [holder.blur(), holder.remove()], 'editor'],
    ['goes to the inner one of two that lie around it', 'cross', (holder) => [holder.blur(), holder.remove()], 'title'],
    ['leaves a place that is no longer in use', 'editor', (holder) => [holder.blur(), (closed = 'column')], 'row'],
    ['is back in the text after a click beside everything', 'editor', clickBeside, 'editor'],
    ['presses no button after such a click', 'row', clickBeside, 'editor'],
  ])('%s', async (_, id, lose, next) => {
    const holder = element(id);
    holder.focus();
    lose(holder);
    await endOfTask();
    expect(document.activeElement?.id).toBe(next);
  });

  it('stays in the text where one writes, though another comes into use, be it in its place', () => {
    document.body.insertAdjacentHTML('beforeend', '<input id="search">');
    const former = { place: element('search'), isOpen: () => false, take: () => undefined };
    keyboard.addTarget(former, TestBed.inject(DestroyRef));
    const column = { place: element('column'), isText: true, isOpen: () => true, take: () => element('editor').focus() };
    element('search').focus();
    press('B', element('search'));
    keyboard.enter(column);
    expect(document.activeElement?.id).toBe('search');
    press('Enter', element('search'));
    keyboard.enter(column);
    expect(document.activeElement?.id).toBe('editor');
  });

  it('goes to the text with a letter, and not with the accent before it', () => {
    const holder = element('retry');
    holder.focus();
    press('Dead', holder);
    expect(document.activeElement).toBe(holder);
    press('e', holder);
    expect(document.activeElement?.id).toBe('editor');
  });
});

describe('whoever waits for an answer', () => {
  const field = () => element('field');
  const mousedown = (target: Element) => target.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }));
  const dictate = (text: HTMLElement) => {
    text.focus();
    text.dispatchEvent(new Event('input', { bubbles: true }));
  };
  const openDrawer = () => TestBed.createComponent(Drawer).componentInstance.isOpen.set(true);
  const openDialog = () => {
    TestBed.inject(Overlays).open(Blank);
    document.querySelector('.cdk-overlay-pane')!.append(field());
  };
  const beChat = () => {
    const chat = { place: field(), isText: true, isOpen: () => true, take: () => undefined };
    keyboard.addTarget(chat, TestBed.inject(DestroyRef));
  };

  test.each<[string, stillWaits: boolean, () => void, before?: () => void]>([
    ['holds Shift', true, () => press('Shift')],
    ['writes on', false, () => press('a', field())],
    ['writes with an input method', false, () => press('Process', field(), { isComposing: true })],
    ['writes into what has just opened', false, () => press('a'), openDrawer],
    ['presses anything', false, () => mousedown(field())],
    ['drops a file', false, () => field().dispatchEvent(new MouseEvent('drop', { bubbles: true }))],
    ['dictates', false, () => dictate(field())],
    ['writes in the dialog of the command', true, () => press('a', field()), openDialog],
    ['closes it by a press beside it', true, () => mousedown(document.body), openDialog],
    ['presses a row beside it', false, () => mousedown(document.body.appendChild(document.createElement('p'))), openDialog],
    ['writes to somebody in it', false, () => press('a', field()), () => [openDialog(), beChat()]],
  ])('and %s: the keyboard may follow the answer: %s', (_, stillWaits, goOn, before) => {
    document.body.appendChild(document.createElement('input')).id = 'field';
    before?.();
    const mayFollow = keyboard.claim();
    goOn();
    expect(mayFollow()).toBe(stillWaits);
  });
});

test('a press takes the keyboard from a text for a moment, which ends what an input method composes there', () => {
  const field = document.body.appendChild(document.createElement('input'));
  const lost = vi.fn();
  field.addEventListener('blur', lost);
  field.focus();
  for (const type of ['compositionstart', 'pointerdown', 'compositionend', 'pointerdown'])
    field.dispatchEvent(new Event(type, { bubbles: true }));
  expect(lost).toHaveBeenCalledOnce();
  expect(document.activeElement).toBe(field);
});

test.each<[string, string, (field: Element) => void, boolean]>([
  ['letters', 'textarea', (field) => press('a', field), false],
  ['Enter, which sends', 'textarea', (field) => press('Enter', field), false],
  ['a click into it', 'textarea', (field) => field.dispatchEvent(new MouseEvent('click', { bubbles: true })), false],
  ['Enter, which ends a form', 'input', (field) => press('Enter', field), true],
  ['Escape', 'textarea', (field) => press('Escape', field), true],
  ['a click elsewhere', 'textarea', () => document.body.click(), true],
  [
    'a command',
    'textarea',
    (field) => {
      listen(ShortcutRank.Page, true);
      press('k', field, { ctrlKey: true });
    },
    true,
  ],
])('after %s, a %s that goes frees the keyboard or not', (_, tag, act, isFree) => {
  const field = document.body.appendChild(document.createElement(tag));
  press('H', field);
  act(field);
  field.remove();
  expect(keyboard.mayMove()).toBe(isFree);

  press('i');
  press('Enter');
  expect(keyboard.mayMove()).toBe(isFree);
  press('Tab');
  expect(keyboard.mayMove()).toBe(true);
});
