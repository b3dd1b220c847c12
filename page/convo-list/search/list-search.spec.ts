/*
 * Runs the search box, the results panel, `ListSearch` and `SearchKeyboard` together in one small
 * host, with the database lookups replaced by `lookUp` and empty answers. The tests type into the
 * real input and press keys on the focused element, then read the result buttons from the
 * document. Time is faked, so each test must advance it with `pass` before it can expect an answer
 * or a redrawn panel.
 */
import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { type ComponentFixture, TestBed } from '@angular/core/testing';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { KeyboardOwner, ShortcutRank } from '@ui/keyboard';
import { MessageContentType, type RelayJson } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { UserState } from '@core/state/user-state';
import { TextSearchService } from '@db/search/text-search.service';
import { ListOpening } from '../list-opening';
import { getPreviewTextFromMessage } from '../rows/row-values';
import { ConvoSearch } from './convo-search';
import { ListSearch } from './list-search';
import { SearchKeyboard } from './search-keyboard';
import { SearchResultsPanel } from './search-results';

/**
 * `SearchKeyboard` is provided here because it searches below the element it is injected at, which
 * must contain both the box and the results.
 */
@Component({
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [ConvoSearch, SearchResultsPanel],
  providers: [ListSearch, SearchKeyboard, { provide: ListOpening, useValue: {} }],
  template: '<app-convo-search /><app-search-results />',
})
class Host {
  readonly search = inject(ListSearch);

  constructor() {
    const keyboard = inject(SearchKeyboard);
    // Stands in for the list's own key handling: without it the arrows would reach no handler that
    // walks the results.
    inject(KeyboardOwner).addShortcut(ShortcutRank.List, (event) => keyboard.handleSearchResultNavigation(event));
  }
}

const lookUp = vi.fn<(text: string) => Promise<RelayJson[]>>();
let fixture: ComponentFixture<Host>;
let box: HTMLInputElement;

/**
 * The id equals the text, so a test can delete the message 'ab' by that name. 'ben' is the one
 * conversation that `beforeEach` adds.
 */
const hit = (msg: string, conversationRefId = 'ben') => ({ messageId: msg, msg, conversationRefId, createAt: 1 }) as RelayJson;
/**
 * A button without a preview line, such as "+ Show more", answers with its whole text.
 */
const textOf = (element: Element | null) => (element?.querySelector('.vm-row__text') ?? element)?.textContent.trim();
const shown = () => [...document.querySelectorAll('app-search-results button')].map(textOf);

async function pass(ms: number): Promise<void> {
  // The async variant also lets promises settle between timers; the tick afterwards brings the
  // signals into the DOM.
  await vi.advanceTimersByTimeAsync(ms);
  TestBed.tick();
}

/**
 * The default wait equals the debounce, so the lookup has just run when this returns.
 */
async function type(text: string, thenWaitMs = 350): Promise<void> {
  box.value = text;
  box.dispatchEvent(new Event('input'));
  await pass(thenWaitMs);
}

function press(...keys: string[]): void {
  // The focused element is read anew for each key, since the key before may have moved the focus.
  // Dispatched events trigger no native action: Enter here does not click a button.
  for (const key of keys)
    document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
}

beforeEach(async () => {
  vi.useFakeTimers();
  Element.prototype.scrollIntoView = () => undefined;
  // The second hit belongs to a conversation that is not in the list, so the tests expect it to be
  // left out.
  lookUp.mockReset().mockImplementation((text) => Promise.resolve([hit(text), hit('in a deleted chat', 'gone')]));
  const none = () => Promise.resolve([]);
  const textSearch = {
    searchMessageByText: lookUp,
    searchNotesByText: none,
    searchContactsByText: none,
    searchGroupsByText: none,
  };
  TestBed.configureTestingModule({ providers: [{ provide: TextSearchService, useValue: textSearch }] });
  TestBed.inject(ConversationListModel).addOrUpdate({ id: 'ben', name: 'Ben', type: 'oneToOne' });
  fixture = TestBed.createComponent(Host);
  // The first pass renders the input that the next line looks for.
  await pass(0);
  box = document.querySelector('app-convo-search input')!;
  box.focus();
});

afterEach(() => vi.useRealTimers());

it.each([
  ['alone', (streams: DataShareService) => streams.singleMessageDelete$.next('ab')],
  ['with its chat', (streams: DataShareService) => streams.historyDeleted$.next({ conversationId: 'ben', messageIds: ['ab'] })],
])('forgets a message that is deleted %s, and says when nothing is left', async (_, remove) => {
  await type('ab');
  expect(shown()).toEqual(['ab']);
  remove(TestBed.inject(DataShareService));
  // The answer itself remains, now without rows, which is what distinguishes "No results" from an
  // empty panel.
  await pass(0);
  expect(textOf(document.querySelector('app-search-results'))).toBe('No results');
});

it('looks up after a pause, from two characters on, and the same text again only on Enter', async () => {
  await type('a');
  await type('ab', 349);
  expect(lookUp).not.toHaveBeenCalled();
  await pass(1);
  expect(shown()).toEqual(['ab']);
  // Trimmed, this is the text already answered, so no second lookup starts.
  await type('ab ');
  expect(lookUp).toHaveBeenCalledTimes(1);
  press('Enter');
  await pass(0);
  expect(lookUp).toHaveBeenCalledTimes(2);

  // One character clears the results immediately, without a pause. That also makes the next 'ab'
  // count as new.
  await type('a', 0);
  expect(shown()).toEqual([]);
  await type('ab');
  expect(shown()).toEqual(['ab']);
});

it('drops an answer that comes after more was typed or the search was left, and outlives a failure', async () => {
  const { search } = fixture.componentInstance;
  const slowly = (text: string) => new Promise<RelayJson[]>((resolve) => setTimeout(resolve, 100, [hit(text)]));
  lookUp.mockImplementation(slowly);
  await type('ab');
  // The lookup of 'ab' has just started and is dropped here. That of 'abc' starts after 350 ms and
  // would answer at 450, so at 400 nothing shows yet.
  await type('abc', 400);
  expect(shown()).toEqual([]);
  press('Escape');
  await pass(1000);
  expect([shown(), box.value, search.isSearchModeActive()]).toEqual([[], '', false]);

  lookUp.mockRejectedValueOnce(new Error('no index'));
  await type('abc');
  // A failure closes the panel but keeps the typed text.
  expect([search.showSearchResult(), box.value]).toEqual([false, 'abc']);
  // 350 ms of pause and 100 ms of lookup.
  await type('abcd', 450);
  expect(shown()).toEqual(['abcd']);
});

it('shows ten more at a time, and walks the results by the arrows', async () => {
  lookUp.mockResolvedValue(Array.from({ length: 25 }, (_, index) => hit(`hit ${index + 1}`)));
  const showMore = async () => {
    // Thirty steps are more than the buttons there are, and the focus stops at the last one, "+
    // Show more".
    press(...Array<string>(30).fill('ArrowDown'));
    (document.activeElement as HTMLElement).click();
    await pass(0);
    return [textOf(document.activeElement), shown().at(-1)];
  };
  await type('hit');
  expect(shown().slice(-2)).toEqual(['hit 10', '+ Show more']);
  expect(await showMore()).toEqual(['hit 11', '+ Show more']);
  expect(await showMore()).toEqual(['hit 21', 'hit 25']);

  // From 'hit 21', at index 20, twenty steps reach the first result and one more reaches the box,
  // with the caret after the three letters of 'hit'.
  press(...Array<string>(21).fill('ArrowUp'));
  expect([document.activeElement, box.selectionStart]).toEqual([box, 3]);
  await type('hits', 349);
  // The rows still belong to 'hit', so the arrow keeps the focus in the box until the new answer
  // is there.
  press('ArrowDown');
  expect(document.activeElement).toBe(box);
  await pass(1);
  // Ten rows and the button again: a new answer starts from the first page.
  expect(shown()).toHaveLength(11);
  press('ArrowDown');
  expect(textOf(document.activeElement)).toBe('hit 1');
});

// Markdown marks go while literal tags stay, a system message gets no sender, and a note whose
// JSON cannot be parsed still gets a title.
it.each<[Partial<RelayJson>, string]>([
  [{ msg: '**bold** <b>tag</b>' }, 'bold <b>tag</b>'],
  [{}, 'Unknown message'],
  [{ isGroup: true, fromLinkId: 'me', msg: 'Hi' }, 'You: Hi'],
  [{ isGroup: true, fromLinkId: 'nobody' }, 'Unknown sender:'],
  [{ isGroup: true, contentType: MessageContentType.systemMessage, msg: 'Ben created the group' }, 'Ben created the group'],
  [{ contentType: MessageContentType.note, contentJson: '{"title":"Plan","details":"# One"}' }, 'Plan · One'],
  [{ contentType: MessageContentType.note, contentJson: 'broken' }, 'Untitled note'],
])('previews %o as %s', (message, preview) => {
  const users = TestBed.inject(UserState);
  users.setCurrentUserLinkId('me');
  onTestFinished(() => localStorage.clear());
  expect(getPreviewTextFromMessage(message as RelayJson, users)).toBe(preview);
});
