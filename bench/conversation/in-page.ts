/** The least that a message costs: stored by its sender, passed on by a server, stored by its receiver, and drawn. */
const STORE = 'messages';

let line: { database: IDBDatabase; sender: WebSocket; receiver: WebSocket };

export async function connect(port: number): Promise<void> {
  const opening = indexedDB.open('bare-conversation');
  opening.onupgradeneeded = () => opening.result.createObjectStore(STORE, { autoIncrement: true });
  const [sender, receiver] = [new WebSocket(`ws://127.0.0.1:${port}`), new WebSocket(`ws://127.0.0.1:${port}`)];
  await Promise.all([once(opening, 'success'), once(sender, 'open'), once(receiver, 'open')]);
  line = { database: opening.result, sender, receiver };
}

/** In milliseconds, on the own screen and on the other one. */
export async function measureBareMessage(text: string): Promise<{ own: number; peer: number }> {
  const start = performance.now();
  await store(text);
  await draw(text);
  const own = performance.now() - start;

  const sent = performance.now();
  await store(text);
  line.sender.send(text);
  const { data } = (await once(line.receiver, 'message')) as MessageEvent<string>;
  await store(data);
  await draw(data);
  return { own, peer: performance.now() - sent };
}

async function draw(text: string): Promise<void> {
  document.body.append(text);
  await new Promise(requestAnimationFrame);
}

function store(text: string): Promise<Event> {
  const transaction = line.database.transaction(STORE, 'readwrite');
  transaction.objectStore(STORE).add(text);
  return once(transaction, 'complete');
}

function once(target: EventTarget, type: string): Promise<Event> {
  return new Promise((resolve) => target.addEventListener(type, resolve, { once: true }));
}
