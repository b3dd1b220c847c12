/*
 * Drives the column manager through its public methods and compares three things: the column keys
 * from left to right, their widths in units of twelve, and the keyed change events. Each test gets
 * a new manager on fake timers. The start helper then sets width, layout and columns and empties
 * the event log, so a test sees only what its own steps report. The manager follows
 * window.innerWidth and resize events, so tests change the real window width, which is put back
 * afterwards.
 */
import { effect } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import type { Conversation } from '../conversations/conversation';
import type { RelayJson } from '../records';
import { DataShareService } from '../state/data-share.service';
import { ChatThreadInfoList, ColumnChangeEvent, ColumnType, type ContentName } from '.';

/**
 * Read while the module loads, before a test has changed the width.
 */
const ORIGINAL_WIDTH = window.innerWidth;
const chat = (id: string) => ({ conversation: { id } as Conversation });

let manager: ChatThreadInfoList;
let events: string[];

const keys = () =>
  manager
    .columns()
    .map(({ key }) => key)
    .join('');
const sizes = (content: ContentName = 'conversationInfo') => manager.columns().map((column) => manager.sizeOf(column, content));

/**
 * The manager debounces resize events by 0 ms, so the fake clock has to move before it takes in
 * the new width. An event with an unchanged width is ignored.
 */
function resizeTo(width: number): void {
  window.innerWidth = width;
  window.dispatchEvent(new Event('resize'));
  vi.advanceTimersByTime(1);
}

/** One column for each letter, from left to right. */
function start(width: number, letters: string, isSplitView = true): void {
  // The width comes first because it sets the limit under which the columns open. Letters are
  // added in reverse because a new column comes in at the left.
  resizeTo(width);
  manager.setSplitView(isSplitView);
  for (const id of [...letters].reverse()) manager.add(chat(id));
  events = [];
}

beforeEach(() => {
  vi.useFakeTimers();
  events = [];
  manager = TestBed.inject(ChatThreadInfoList);
  // A switch of layout is reported without a key and so stays out of the log.
  manager.onChatThreadListChange.subscribe(({ type, key }) => {
    if (key) events.push(`${ColumnChangeEvent[type]} ${key}`);
  });
});

afterEach(() => {
  vi.useRealTimers();
  window.innerWidth = ORIGINAL_WIDTH;
});

describe('split view', () => {
  // At 1920 px two breakpoints are passed, which gives 3 columns. The sidebar takes 12 * min(1/4,
  // 420/1920) = 2.625 units, and the remaining 9.375 make 3.125 for each column.
  it.each([
    [599, 1, 0, 12],
    [600, 1, 6, 6],
    [800, 1, 5, 7],
    [1099, 1, 4, 8],
    [1100, 2, 4, 4],
    [1280, 2, 3.9375, 4.03125],
    [1500, 3, 3, 3],
    [1920, 3, 2.625, 3.125],
    [2560, 5, 1.96875, 2.00625],
    [3840, 6, 1.3125, 1.78125],
  ])('at %i px holds %i columns beside a sidebar of %f units', (width, count, sidebar, size) => {
    start(width, 'ABCDEFG');
    expect(keys()).toBe('ABCDEFG'.slice(0, count));
    expect(manager.conversationListColumnSize()).toBeCloseTo(sidebar);
    expect(sizes()[0]).toBeCloseTo(size);
  });

  it.each([
    [1, 2],
    [4.7, 4],
    [7, 6],
    [null, 6],
  ])('takes the limit %s as %i', (wanted, limit) => {
    // This width has room for six columns, so only the chosen limit can lower the result.
    start(3840, '');
    manager.setMaxNumberOfColumn(wanted);
    expect(manager.currentConversationLimit()).toBe(limit);
  });

  it('makes room at the right, passes over pinned columns and keeps one column free', () => {
    start(1920, 'ABC');
    // With a limit of 3 only two pins are granted: B and C get theirs, A is refused. A is then the
    // only unpinned column and leaves for D, although it stands leftmost.
    for (const key of 'BCA') manager.togglePin(key);
    manager.add(chat('D'));
    expect([keys(), events]).toEqual(['DBC', ['Pop A', 'Push D']]);
  });

  it('releases the pins and closes from the right when the window narrows', () => {
    start(2000, 'ABCD');
    manager.togglePin('D');
    // 2000 and 2400 px both allow four columns, so the pin survives. At 1400 px the limit drops to
    // two, which releases it before columns are closed.
    resizeTo(2400);
    expect(manager.isPinnedById('D')).toBe(true);
    resizeTo(1400);
    expect([keys(), events]).toEqual(['AB', ['Pop D', 'Pop C']]);
  });

  it('replaces in place, and only highlights what is on screen already', () => {
    start(1920, 'AB');
    // Opening A and B started a highlight for each. Unless these run out first, the border of B's
    // column would light up within the 300 ms below.
    vi.runAllTimers();
    const { id } = manager.columns()[1];
    manager.replace('B', chat('C'));
    manager.replace('C', chat('A'));
    vi.advanceTimersByTime(300);
    expect([keys(), manager.columns()[1].id, events]).toEqual(['AC', id, ['Push C', 'Pop B']]);
    expect(manager.columns().map((column) => manager.isHighlighted(column))).toEqual([true, false]);
  });

  it('shows a side panel in place of its conversation, which then needs notifications again', () => {
    start(1920, 'A');
    manager.add({ selectedConversationThreadInfo: { id: 'A' } });
    manager.activate('A', ColumnType.GroupInfo);
    // True from shouldShowNotification means that the content is on screen and needs no
    // notification. Here the group panel is visible but the conversation is hidden, hence false.
    expect([manager.isConvoVisibleInUI('A'), manager.shouldShowNotification('A')]).toEqual([true, false]);
    manager.activate('A', ColumnType.Conversation);
    expect([keys(), manager.shouldShowNotification('A')]).toEqual(['A', true]);
  });

  it('docks a thread once, and reports its closing, so that the list can take the keyboard', () => {
    start(1500, 'AB');
    const request = { currentSelectedMessage: { messageId: 'root', conversationRefId: 'A' } as RelayJson };
    manager.addDockedThread('T', request);
    // The second call finds column T and refills it, so no room is made and A and B stay.
    manager.addDockedThread('T', request);
    expect([keys(), manager.shouldShowNotification('root'), manager.getSelectedIds()]).toEqual(['TAB', true, ['A', 'B']]);
    manager.remove('T');
    expect([keys(), events]).toEqual(['AB', ['Pop T']]);
  });

  it('enables one column at a time, or none', () => {
    start(1920, 'ABC');
    manager.addFocusToColumn('B');
    manager.addFocusToColumn('C');
    expect(manager.columns().map(({ isDisabled }) => isDisabled)).toEqual([true, true, false]);
    // No column has the empty key, so whichever is enabled gets disabled.
    manager.addFocusToColumn('');
    expect(manager.enabledColumn()).toBeUndefined();
  });

  it('enables the column that a narrow window leaves alone, without the list', () => {
    start(1920, 'AB');
    manager.addFocusToColumn('');
    // At 600 px the list still has 6 units and can take the keyboard; at 599 px it has none, so
    // the leftmost column is enabled.
    resizeTo(600);
    expect(manager.enabledColumn()).toBeUndefined();
    resizeTo(599);
    expect(manager.enabledColumn()?.key).toBe('A');
  });

  it('enables the neighbour of an enabled column that closes, and spares the enabled one at the limit', () => {
    start(1920, 'ABC');
    manager.addFocusToColumn('B');
    manager.remove('A');
    expect(manager.enabledColumn()?.key).toBe('B');
    manager.remove('B');
    expect(manager.enabledColumn()?.key).toBe('C');
    manager.add(chat('D'));
    manager.add(chat('E'));
    // C is now the rightmost column and the only enabled one. F therefore closes D, the rightmost
    // disabled column.
    manager.addFocusToColumn('C');
    manager.add(chat('F'));
    expect(keys()).toBe('FEC');
  });
});

describe('focus mode', () => {
  // The focused column is handed to the opened conversation, so B vanishes without a Pop. If A
  // already has a column, that one closes first, which leaves two.
  it.each([
    { focused: 'B', opened: 'D', after: 'ADC', reported: ['Push D'] },
    { focused: 'B', opened: 'A', after: 'AC', reported: ['Pop A', 'Push A'] },
  ])('on $focused among ABC, opening $opened gives $after', ({ focused, opened, after, reported }) => {
    start(1920, 'ABC');
    manager.focusOn(focused);
    events = [];
    manager.add(chat(opened));
    expect([keys(), events]).toEqual([after, reported]);
    expect(sizes()).toEqual([...after].map((key) => (key === opened ? 9.375 : 0)));
  });

  it('moves to a column that is enabled, which would else read its messages out of sight', () => {
    start(1920, 'AB');
    manager.focusOn('B');
    manager.addFocusToColumn('A');
    // Disabling all columns leaves focus mode where it was, on A.
    manager.addFocusToColumn('');
    expect(manager.isColumnFocused('A')).toBe(true);
  });

  it('ends with its column', () => {
    start(1920, 'AB');
    manager.focusOn('B');
    manager.remove('B');
    expect([manager.isFocusModeActive(), sizes()]).toEqual([false, [9.375]]);
  });
});

describe('default layout', () => {
  it('hands its one column, and so its view, from conversation to conversation', () => {
    start(1500, 'A', false);
    const [{ id }] = manager.columns();
    // The limit is one, so A closes first, and B's new column then takes over the id of A's.
    manager.add(chat('B'));
    expect(manager.columns()).toMatchObject([{ id, key: 'B' }]);
    expect(events).toEqual(['Pop A', 'Push B']);
  });

  it('holds one column, which can be neither pinned nor focused', () => {
    start(1920, 'A', false);
    manager.togglePin('A');
    manager.focusOn('A');
    expect(manager.isFocusModeActive()).toBe(false);
    manager.add(chat('B'));
    expect([keys(), events]).toEqual(['B', ['Pop A', 'Push B']]);
  });

  it('gives a window that is too narrow for list and conversation to the open one, until that is closed', () => {
    start(1100, 'A', false);
    resizeTo(599);
    expect([keys(), sizes()]).toEqual(['A', [12]]);
    manager.add(chat('B'));
    expect([keys(), sizes()]).toEqual(['B', [12]]);
    manager.remove('B');
    expect(manager.conversationListColumnSize()).toBe(12);
  });

  it('puts a side panel beside its conversation only in a wide window', () => {
    start(1100, 'A', false);
    manager.add({ openedConversation: chat('A').conversation });
    expect([manager.shouldShowNotification('A'), sizes('threadListInfo')]).toEqual([false, [8]]);
    // From 1200 px on the conversation is shown again: of the 9.375 units beside the sidebar the
    // panel takes 3.5 and leaves 5.875.
    resizeTo(1920);
    expect([sizes(), sizes('threadListInfo')]).toEqual([[5.875], [3.5]]);
  });
});

it('closes everything when the account signs out', () => {
  start(1920, 'AB');
  TestBed.inject(DataShareService).init();
  // Leaving the split view already closes both columns, from left to right, so the clearing that
  // follows finds none and reports nothing twice.
  expect([keys(), manager.isActivateMultipleThread(), events]).toEqual(['', false, ['Pop A', 'Pop B']]);
});

it('does not make an effect that opens a column follow the columns', () => {
  start(1920, '');
  const open = vi.fn(() => {
    manager.add(chat('A'));
    manager.addFocusToColumn('A');
  });
  TestBed.runInInjectionContext(() => effect(open));
  TestBed.tick();
  // Changes the column list from outside. Had the effect tracked the list while opening A, the
  // next tick would run it again.
  manager.add(chat('B'));
  TestBed.tick();
  expect(open).toHaveBeenCalledOnce();
});
