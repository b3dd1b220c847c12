/** Measurements inside the running program. Each is sent there alone, so none uses anything outside itself. */

/** From a click on a conversation's row to the frame that shows its messages. */
export async function timeOpening({ id, count }: { id: string; count: number }): Promise<number> {
  const rows = `chat-thread[data-conversation-id="${id}"] app-message-list[aria-busy="false"] app-message-list-row`;
  const nextFrame = () => new Promise(requestAnimationFrame);
  const afterPaint = () => new Promise((resolve) => setTimeout(resolve));
  // The program draws in frame callbacks too, after this one's. Sizes are reported between the last of them and the paint.
  const lastMomentOfFrame = () =>
    new Promise<void>((resolve) => new ResizeObserver((_, observer) => resolve(observer.disconnect())).observe(document.body));
  // What the round before has left to paint is not this one's to pay for.
  for (let frame = 0; frame < 10; frame++) await nextFrame();
  await afterPaint();

  const start = performance.now();
  document.getElementById(`convo_${id}`)!.click();
  do await nextFrame().then(lastMomentOfFrame);
  while (document.querySelectorAll(rows).length < count);
  await afterPaint();
  return performance.now() - start;
}

/** The same messages, read on the page's own thread and drawn as plain bubbles. */
export async function timeBareOpening({ id, count }: { id: string; count: number }): Promise<number> {
  const answerOf = <Result>(request: IDBRequest<Result>) =>
    new Promise<Result>((resolve) => (request.onsuccess = () => resolve(request.result)));
  const nextFrame = () => new Promise(requestAnimationFrame);
  const afterPaint = () => new Promise((resolve) => setTimeout(resolve));
  const database = await answerOf(indexedDB.open('VelmoraDB'));
  const sheet = document.createElement('div');
  sheet.style.cssText = 'position: fixed; inset: 0 0 0 400px; overflow: auto; background: var(--vm-wall)';
  // What the round before has left to paint is not this one's to pay for.
  for (let frame = 0; frame < 10; frame++) await nextFrame();
  await afterPaint();

  const start = performance.now();
  const index = database.transaction('messages').objectStore('messages').index('sortingId');
  const messages = (await answerOf(index.getAll(IDBKeyRange.bound(id, `${id}~`), count))) as { msg: string }[];
  if (messages.length < count) throw new Error('The messages are not stored');
  for (const { msg } of messages) {
    sheet.append(Object.assign(document.createElement('p'), { className: 'vm-bubble', textContent: msg }));
  }
  document.body.append(sheet);
  await nextFrame();
  await afterPaint();
  const cost = performance.now() - start;

  sheet.remove();
  database.close();
  return cost;
}

/** Notes the time between frames until `stop` is called. */
export function watchFrames(): { stop(): number[] } {
  const gaps: number[] = [];
  let last: number | undefined;
  let request = requestAnimationFrame(function note(time) {
    if (last) gaps.push(time - last);
    last = time;
    request = requestAnimationFrame(note);
  });
  return {
    stop: () => {
      cancelAnimationFrame(request);
      return gaps;
    },
  };
}
