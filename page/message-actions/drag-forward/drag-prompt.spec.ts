import { TestBed } from '@angular/core/testing';
import { OverlayHandle } from '@ui/overlays';
import { DragPrompt } from './drag-prompt';

afterEach(() => vi.useRealTimers());

test('the question stays while the pointer rests on it, and goes six seconds after that', () => {
  vi.useFakeTimers();
  const dismiss = vi.fn();
  TestBed.configureTestingModule({ providers: [{ provide: OverlayHandle, useValue: { dismiss } }] });
  const fixture = TestBed.createComponent(DragPrompt);
  fixture.componentRef.setInput('question', { mode: 'forward', text: 'Forward to Ben?' });
  fixture.componentRef.setInput('place', { x: 0, y: 0 });
  const pass = (type: string, milliseconds: number) => {
    (fixture.nativeElement as Element).dispatchEvent(new Event(type));
    fixture.detectChanges();
    vi.advanceTimersByTime(milliseconds);
  };

  pass('pointerenter', 20_000);
  pass('pointerleave', 5999);
  expect(dismiss).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(dismiss).toHaveBeenCalledExactlyOnceWith();
});
