import { TestBed } from '@angular/core/testing';
import { testMessage } from '@db/testing/rows';
import { MediaLoader } from '../loading/media-loader';
import { PreviewMedia } from './preview-media';

function setUp() {
  const answers: ((file: Blob | null) => void)[] = [];
  const content = () => new Promise<Blob | null>((answer) => answers.push(answer));
  TestBed.configureTestingModule({ providers: [PreviewMedia, { provide: MediaLoader, useValue: { content } }] });
  vi.spyOn(URL, 'createObjectURL').mockImplementation((file) => `blob:${(file as Blob).size}`);
  const released = vi.spyOn(URL, 'revokeObjectURL').mockReturnValue();
  const media = TestBed.inject(PreviewMedia);
  const failed = vi.fn();
  media.failed$.subscribe(failed);
  const show = (number: number, address = 'https://files/a') =>
    media.loadMediaPreview({ fileName: '', msg: testMessage(number, { contentUrls: [address] }) });
  return { media, answers, failed, released, show };
}

afterEach(() => vi.restoreAllMocks());

test.each([
  ['a file', new Blob(['1'])],
  ['a failure', null],
])('%s that was overtaken changes nothing', async (_name, late) => {
  const { media, answers, failed, show } = setUp();
  const [first, second] = [show(1), show(2)];
  answers[1](new Blob(['22']));
  await second;
  answers[0](late);
  await first;
  expect([media.imageSrc(), media.isLoading(), failed.mock.calls]).toEqual(['blob:2', false, []]);
});

test('a file is loaded once; one that failed or was replaced is loaded anew', async () => {
  const { media, answers, failed, released, show } = setUp();
  const answered = (loading: Promise<void>, file: Blob | null) => (answers.at(-1)!(file), loading);
  await answered(show(1), null);
  expect(failed).toHaveBeenCalledOnce();
  await answered(show(1), new Blob(['1']));
  await show(1);
  expect([media.imageSrc(), answers.length]).toEqual(['blob:1', 2]);
  await answered(show(1, 'https://files/b'), new Blob(['22']));
  expect(media.imageSrc()).toBe('blob:2');
  expect(released).toHaveBeenLastCalledWith('blob:1');
});

test('a picture that would unfold into gigabytes is told from one that can be drawn', async () => {
  const { media, answers, show } = setUp();
  const sizeInPng = (side: number) =>
    new Blob([new Uint32Array([0x474e5089, 0x0a1a0a0d, 0x0d000000, 0x52444849]), new Uint8Array(8).fill(side)]);
  const shown = [];
  for (const side of [0, 1]) {
    const loading = show(side + 1);
    answers.at(-1)!(sizeInPng(side));
    await loading;
    shown.push(media.isTooLarge());
  }
  expect(shown).toEqual([false, true]);
});
