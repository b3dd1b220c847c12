import { isJson, tryParse } from '@core/records';

const PLAYING = 1;
const PAUSED = 2;
const AUTOPLAY_DELAYS_MS = [0, 250, 750];
const GREETING_INTERVAL_MS = 250;
const MUTE_RETRY_MS = 120;
const HINT_MS = { playerPage: 5500, whenReady: 5000, beforeReady: 6500 };
const QUERIES = ['getPlayerState', 'getCurrentTime', 'getDuration', 'isMuted', 'getVolume'];
const CANNOT_PLAY = "This YouTube video can't be played here. Use Open in browser.";
const MAY_NOT_PLAY = 'This YouTube video may not play here. Use Open in browser.';

export interface PlayerLink {
  /** The program's player page tells of every failure by itself; of YouTube's own frame some can only be guessed. */
  isPlayerPage: boolean;
  post(message: string): void;
  onPlay(player: YoutubePlayer): void;
  warn(text: string): void;
}

type Timer = ReturnType<typeof setTimeout>;

/**
 * Drives the player in a frame by YouTube's message protocol, which the program's player page speaks too.
 * YouTube's script is never loaded into this page, where it could read every message and key.
 */
export class YoutubePlayer {
  private known: { state?: number; time?: number; duration?: number; volume?: number; isMuted?: boolean } = {};
  private pendingSeekSeconds = 0;
  private pendingVolumeDelta = 0;
  private hasSpoken = false;
  private hasTriedAutoplay = false;
  /** It has played or failed, so there is nothing left to warn of. */
  private isSettled = false;

  private readonly timers = new Set<Timer>();
  private failureTimer?: Timer;

  constructor(private readonly link: PlayerLink) {
    if (link.isPlayerPage) this.scheduleFailureHint(HINT_MS.playerPage, CANNOT_PLAY);
  }

  destroy(): void {
    for (const timer of this.timers) clearTimeout(timer);
  }

  /** A player says nothing until it has heard that somebody listens. */
  onFrameLoad(): void {
    if (this.hasSpoken) return;
    this.link.post(JSON.stringify({ event: 'listening', channel: 'widget' }));
    this.after(GREETING_INTERVAL_MS, () => this.onFrameLoad());
  }

  onMessage(data: unknown): void {
    if (!this.hasSpoken) this.onFirstMessage();
    const message = typeof data === 'string' ? tryParse(data).value : data;
    if (!isJson(message)) return;
    const { event, info, infoDelivery } = message as { event?: unknown; info?: unknown; infoDelivery?: { info?: unknown } };
    if (event === 'onReady') this.onReady();
    else if (event === 'onError') this.onError();
    else this.onInfo(event === 'onStateChange' ? { playerState: info } : (infoDelivery?.info ?? info));
  }

  /** Answers whether the key is one of the player's. */
  handleKey(key: string): boolean {
    const action = new Map<string, () => void>([
      ['k', () => this.togglePlayback()],
      [' ', () => this.togglePlayback()],
      ['j', () => this.seekBy(-10)],
      ['l', () => this.seekBy(10)],
      ['arrowleft', () => this.seekBy(-5)],
      ['arrowright', () => this.seekBy(5)],
      ['arrowup', () => this.changeVolume(5)],
      ['arrowdown', () => this.changeVolume(-5)],
      ['m', () => this.toggleMute()],
    ]).get(key.toLowerCase());
    action?.();
    return !!action;
  }

  private onFirstMessage(): void {
    this.hasSpoken = true;
    if (this.link.isPlayerPage) clearTimeout(this.failureTimer);
    else this.scheduleFailureHint(HINT_MS.beforeReady, MAY_NOT_PLAY);
  }

  private onReady(): void {
    if (!this.link.isPlayerPage) this.scheduleFailureHint(HINT_MS.whenReady, MAY_NOT_PLAY);
    if (this.hasTriedAutoplay) return;
    this.hasTriedAutoplay = true;
    for (const event of ['onStateChange', 'onError']) this.command('addEventListener', event);
    // Once it has played, a pause is the user's.
    for (const delay of AUTOPLAY_DELAYS_MS) this.after(delay, () => this.isSettled || this.command('playVideo'));
  }

  private onError(): void {
    this.isSettled = true;
    this.link.warn(CANNOT_PLAY);
  }

  private onInfo(info: unknown): void {
    if (!isJson(info)) return;
    const { playerState, currentTime, duration, volume, muted } = info;
    const { known } = this;
    if (playerState === PLAYING && known.state !== PLAYING) this.link.onPlay(this);
    if (typeof playerState === 'number') known.state = playerState;
    if (typeof currentTime === 'number') known.time = currentTime;
    if (typeof duration === 'number') known.duration = duration;
    if (typeof volume === 'number') known.volume = clamp(volume, 100);
    if (typeof muted === 'boolean') known.isMuted = muted;
    this.isSettled ||= playerState === PLAYING;
    if (this.pendingSeekSeconds && known.time !== undefined) this.seekBy(0);
    if (this.pendingVolumeDelta && known.volume !== undefined) this.changeVolume(0);
  }

  pause(): void {
    if (this.known.state === PLAYING) this.togglePlayback();
  }

  /** A player that has not told its state is taken to play, as it was asked to. */
  private togglePlayback(): void {
    const isPlaying = (this.known.state ?? PLAYING) === PLAYING;
    this.known.state = isPlaying ? PAUSED : PLAYING;
    this.command(isPlaying ? 'pauseVideo' : 'playVideo');
  }

  /** Presses add up until the player has told where it is. The same holds for the volume. */
  private seekBy(seconds: number): void {
    this.pendingSeekSeconds += seconds;
    if (this.known.time === undefined) return this.requestSnapshot();
    this.known.time = clamp(this.known.time + this.pendingSeekSeconds, this.known.duration || Infinity);
    this.pendingSeekSeconds = 0;
    this.command('seekTo', this.known.time, true);
  }

  private changeVolume(delta: number): void {
    this.pendingVolumeDelta += delta;
    if (this.known.volume === undefined) return this.requestSnapshot();
    this.known.volume = clamp(this.known.volume + this.pendingVolumeDelta, 100);
    this.pendingVolumeDelta = 0;
    this.command('setVolume', this.known.volume);
  }

  private toggleMute(mayWait = true): void {
    if (this.known.isMuted !== undefined) {
      this.known.isMuted = !this.known.isMuted;
      this.command(this.known.isMuted ? 'mute' : 'unMute');
    } else if (mayWait) {
      this.requestSnapshot();
      this.after(MUTE_RETRY_MS, () => this.toggleMute(false));
    }
  }

  private requestSnapshot(): void {
    for (const query of QUERIES) this.command(query);
  }

  private command(func: string, ...args: unknown[]): void {
    this.link.post(JSON.stringify({ event: 'command', func, args }));
  }

  private scheduleFailureHint(delayMs: number, text: string): void {
    clearTimeout(this.failureTimer);
    this.failureTimer = this.after(delayMs, () => this.isSettled || this.link.warn(text));
  }

  private after(delayMs: number, run: () => unknown): Timer {
    const timer = setTimeout(() => {
      this.timers.delete(timer);
      run();
    }, delayMs);
    this.timers.add(timer);
    return timer;
  }
}

function clamp(value: number, most: number): number {
  return Math.max(0, Math.min(most, value));
}
