import { buildYoutubeEmbedUrl, isPlayerOrigin } from './youtube-address';
import { YoutubePlayer } from './youtube-player';

const ID = 'abcdefghijk';
const IN_BROWSER = { isInShell: false, pageAddress: 'https://app.example/web/', appBaseUrl: 'https://app.example/join/' };

function setUp(isPlayerPage = false) {
  const commands: string[] = [];
  const warnings: string[] = [];
  const post = (message: string) => {
    const { func = '', args = [] } = JSON.parse(message) as { func?: string; args?: unknown[] };
    if (func && !/^(get|is|add)/.test(func)) commands.push([func, ...args].join(' '));
  };
  const link = { isPlayerPage, post, onPlay: vi.fn(), warn: (text: string) => warnings.push(text) };
  return { player: new YoutubePlayer(link), commands, warnings };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('the shell plays through the player page, a browser through the embed address; each hears only its own', () => {
  const inShell = buildYoutubeEmbedUrl(ID, { ...IN_BROWSER, isInShell: true });
  const inBrowser = buildYoutubeEmbedUrl(ID, IN_BROWSER);
  expect(inShell.href).toBe(`https://app.example/assets/youtube-embed/index.html?videoId=${ID}&autoplay=1&playsinline=1`);
  expect(inBrowser.href).toContain(`-nocookie.com/embed/${ID}?rel=0&autoplay=1&playsinline=1&enablejsapi=1&origin=`);
  const origins = ['https://app.example', 'https://www.youtube-nocookie.com', 'https://youtube.com.evil.example'];
  expect(origins.map((origin) => isPlayerOrigin(origin, inShell))).toEqual([true, false, false]);
  expect(origins.map((origin) => isPlayerOrigin(origin, inBrowser))).toEqual([false, true, false]);
});

test.each([
  [
    ['k', ' '],
    ['pauseVideo', 'playVideo'],
  ],
  [
    ['j', 'L', 'l', 'ArrowLeft'],
    ['seekTo 0 true', 'seekTo 10 true', 'seekTo 15 true', 'seekTo 10 true'],
  ],
  [
    ['ArrowUp', 'ArrowDown'],
    ['setVolume 100', 'setVolume 95'],
  ],
  [
    ['m', 'm', 'Escape', 'constructor'],
    ['mute', 'unMute'],
  ],
])('the keys %j command %j', (keys, expected) => {
  const { player, commands } = setUp();
  player.onMessage({ info: { playerState: 1, currentTime: 4, duration: 15, volume: 98, muted: false } });
  for (const key of keys) player.handleKey(key);
  expect(commands).toEqual(expected);
});

test('steps wait for the first report and add up; muting does not wait long', () => {
  const { player, commands } = setUp();
  for (const key of ['l', 'l', 'ArrowDown', 'm']) player.handleKey(key);
  vi.advanceTimersByTime(200);
  player.onMessage(JSON.stringify({ event: 'infoDelivery', info: { currentTime: 1, volume: 50, muted: false } }));
  expect(commands).toEqual(['seekTo 21 true', 'setVolume 45']);
});

test.each([
  ['a silent frame', false, [], []],
  ['a silent player page', true, [], ["can't be played"]],
  ['a frame that never plays', false, [{ event: 'onReady' }], ['may not play']],
  ['a frame that plays', false, [{ event: 'onReady' }, { event: 'onStateChange', info: 1 }], []],
  ['an error', false, [{ event: 'onReady' }, { event: 'onError', info: 150 }], ["can't be played"]],
])('the warnings about %s', (_case, isPlayerPage, messages, expected) => {
  const { player, warnings } = setUp(isPlayerPage);
  for (const message of messages) player.onMessage(message);
  vi.advanceTimersByTime(10_000);
  expect(warnings).toEqual(expected.map((words) => `This YouTube video ${words} here. Use Open in browser.`));
});
