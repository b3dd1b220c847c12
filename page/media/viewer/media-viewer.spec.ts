import { TestBed } from '@angular/core/testing';
import { Overlays } from '@ui/overlays';
import { MediaViewer } from './media-viewer';

afterEach(() => vi.restoreAllMocks());

test.each([
  ['waits for it', 'Shift', 1],
  ['writes on', 'a', 0],
])('a chosen file that is slow to draw, and whoever %s', async (_, key, openings) => {
  const open = vi.spyOn(TestBed.inject(Overlays), 'open').mockReturnValue({ didDismiss: Promise.resolve({}) } as never);
  const canvas = HTMLCanvasElement.prototype;
  vi.spyOn(canvas, 'getContext').mockReturnValue({ fillRect: vi.fn(), fillText: vi.fn() } as never);
  vi.spyOn(canvas, 'toDataURL').mockReturnValue('data:image/png;base64,AA==');
  for (const method of ['createObjectURL', 'revokeObjectURL'] as const) vi.spyOn(URL, method).mockReturnValue('');
  let finish!: (text: string) => void;
  const text = new Promise<string>((resolve) => (finish = resolve));
  const file = new File(['Sail at nine'], 'plan.txt', { type: 'text/plain' });
  vi.spyOn(file, 'slice').mockReturnValue({ text: () => text } as Blob);
  const opening = TestBed.inject(MediaViewer).openChosenFile(file);
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
  finish('Sail at nine');
  await opening;
  expect(open).toHaveBeenCalledTimes(openings);
});
