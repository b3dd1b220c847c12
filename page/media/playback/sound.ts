import { computed, signal } from '@angular/core';
import { messageNameOf } from '@core/messages/message-kinds';
import { contentOf, MessageContentType, type RelayJson } from '@core/records';
import type { Playback } from './playback';

/** The sound of a message's file, with a player of its own. */
export class Sound {
  private readonly player = new Audio();
  private readonly buttonsInSight = signal<readonly Element[]>([]);

  /** "missing" when the file can't be had, "unreadable" when it is here but can't be played. */
  readonly state = signal<'loading' | 'missing' | 'unreadable' | 'ready'>('loading');
  readonly isPlaying = signal(false);
  /** In seconds, like the duration, which is 0 until the file has told it. */
  readonly position = signal(0);
  readonly duration = signal(0);

  /** Those that show it now. */
  readonly rows = signal(0);
  readonly isInUse = computed(() => this.isPlaying() || this.rows() > 0);
  readonly isInSight = computed(() => this.buttonsInSight().length > 0);

  constructor(
    readonly message: RelayJson,
    playback: Playback,
    startAt = 0,
  ) {
    const { player } = this;
    player.preload = 'metadata';
    player.onplay = () => {
      this.isPlaying.set(true);
      playback.started(this);
    };
    player.onpause = () => this.isPlaying.set(false);
    player.onended = () => this.seek(0);
    player.ontimeupdate = () => this.position.set(player.currentTime);
    player.onerror = () => this.state.set('unreadable');
    player.onloadedmetadata = () => this.seek(startAt);
    // A recording may not know its length before it has been played through.
    player.ondurationchange = () => Number.isFinite(player.duration) && this.duration.set(player.duration);
  }

  load(file: Blob | null): void {
    if (file) this.player.src = URL.createObjectURL(file);
    this.state.set(file ? 'ready' : 'missing');
  }

  toggle(): void {
    // A start is refused when it is paused at once; a file that can't be played raises "error" by itself.
    if (this.player.paused) this.player.play().catch(() => undefined);
    else this.pause();
  }

  pause(): void {
    this.player.pause();
  }

  seek(seconds: number): void {
    this.player.currentTime = seconds;
    this.position.set(seconds);
  }

  /** Has to be told of each button that pauses it. The answer ends the watch. */
  watch(button: Element): () => void {
    const note = (isInSight: boolean) =>
      this.buttonsInSight.update((buttons) => [...buttons.filter((other) => other !== button), ...(isInSight ? [button] : [])]);
    note(true);
    const observer = new IntersectionObserver((entries) => note(entries.at(-1)!.isIntersecting));
    observer.observe(button);
    return () => {
      observer.disconnect();
      note(false);
    };
  }

  release(): void {
    const { player } = this;
    player.onerror = null;
    player.pause();
    URL.revokeObjectURL(player.src);
    player.removeAttribute('src');
  }
}

/** The file name of a recording says nothing. */
export function soundNameOf(message: RelayJson): string {
  const isVoice = message.contentType === MessageContentType.voice;
  return (!isVoice && contentOf(message).name) || messageNameOf(message);
}
