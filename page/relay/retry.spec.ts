import { retry, RetryLine } from './retry';

it('hundreds of questions ask a server that is away as seldom as one, and the one that always fails holds up nobody', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const line = new RetryLine();
  const answered = new Set<number>();
  let [isAway, asked] = [true, 0];
  const ask = (id: number) => {
    asked++;
    return isAway || id === 0 ? Promise.reject(new Error('503')) : Promise.resolve(answered.add(id));
  };
  for (let id = 0; id < 200; id++) void retry(() => ask(id), vi.fn(), line);
  await vi.advanceTimersByTimeAsync(300_000);
  expect(asked).toBeLessThan(230);

  isAway = false;
  await vi.advanceTimersByTimeAsync(90_000);
  expect(answered.size).toBe(199);
});
