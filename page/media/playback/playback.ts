import { Injectable } from '@angular/core';

export interface Player {
  pause(): void;
}

/** Knows what is playing, be it a sound, a film or a video in a frame: only one of them is heard at a time. */
@Injectable({ providedIn: 'root' })
export class Playback {
  private playing?: Player;

  /** Every player tells of its start, and is paused by the next one's. */
  started(player: Player): void {
    if (player !== this.playing) this.playing?.pause();
    this.playing = player;
  }
}
