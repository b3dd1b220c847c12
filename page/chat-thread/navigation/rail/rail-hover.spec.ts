import { TestBed } from '@angular/core/testing';
import { RailHover } from './rail-hover';

afterEach(() => void vi.useRealTimers());

test('the first preview waits a second, later ones come quickly, and the pointer on a card keeps it', () => {
  vi.useFakeTimers();
  const hover = TestBed.configureTestingModule({ providers: [RailHover] }).inject(RailHover);
  const [a, b] = ['a', 'b'].map((messageId) => ({ messageId, anchor: document.createElement('div') }));
  const shownAfter = (...steps: number[]) => steps.map((ms) => vi.advanceTimersByTime(ms) && hover.previewed()?.messageId);

  hover.scheduleShow(a);
  expect(shownAfter(999, 1)).toEqual([undefined, 'a']);
  hover.scheduleHide();
  hover.scheduleShow(b);
  expect(shownAfter(0)).toEqual(['b']);
  hover.scheduleHide();
  hover.hold();
  expect(shownAfter(5000)).toEqual(['b']);
  hover.scheduleHide();
  expect(shownAfter(219, 1)).toEqual(['b', undefined]);

  hover.scheduleShow(a);
  expect(shownAfter(159)).toEqual([undefined]);
  hover.scheduleHide();
  hover.scheduleShow(a);
  expect(shownAfter(79, 1)).toEqual([undefined, 'a']);
});
