import { AsyncPipe } from '@angular/common';
import { ChangeDetectionStrategy, Component, computed, inject, input, linkedSignal } from '@angular/core';
import { formatBytes } from '@core/messages/content-json';
import { messageNameOf } from '@core/messages/message-kinds';
import { contentOf, isUploadUnfinished, MessageContentType, type RelayJson } from '@core/records';
import { AttachmentPipe, sameFiles, UploadProgressStatusUiComponent } from '@media';
import { Icon } from '@ui/icon';
import { downloadOutline, pause, play } from 'ionicons/icons';
import { MediaHydration } from '../media-hydration';
import { MediaMark } from './media-mark';
import { SinglePlayback } from './single-playback';

/** A voice message or a piece of audio: play and pause, a track to move along, and its length. */
@Component({
  selector: 'app-audio-player',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [AsyncPipe, AttachmentPipe, Icon, MediaMark, SinglePlayback, UploadProgressStatusUiComponent],
  host: { class: 'vm-file' },
  styleUrl: './audio-player.css',
  template: `
    @let url = files() | attachment | async;
    <audio
      #player
      appSinglePlayback
      preload="metadata"
      [attr.src]="url || null"
      (play)="isPlaying.set(true)"
      (pause)="isPlaying.set(false)"
      (emptied)="isPlaying.set(false)"
      (ended)="player.currentTime = 0"
      (timeupdate)="position.set(player.currentTime)"
      (durationchange)="onDurationChange(player.duration)"
      (error)="isUnreadable.set(true)"
    ></audio>
    @if (isUploading()) {
      <app-upload-progress-status-ui [message]="message()" />
    } @else if (!url) {
      <app-media-mark [message]="message()" />
    } @else if (isUnreadable()) {
      <button type="button" class="vm-ring" aria-label="Download" (click)="hydration.downloadFileToDirectory(message())">
        <app-icon class="vm-icon--sm" [icon]="icons.download" />
      </button>
    } @else {
      <button type="button" class="vm-ring" [attr.aria-label]="isPlaying() ? 'Pause' : 'Play'" (click)="toggle(player)">
        <app-icon class="vm-icon--sm" [class.play]="!isPlaying()" [icon]="isPlaying() ? icons.pause : icons.play" />
      </button>
    }
    <div>
      <input
        #track
        type="range"
        aria-label="Position"
        step="any"
        [max]="duration() || 1"
        [value]="position()"
        [disabled]="!url || isUnreadable()"
        [style.--played.%]="duration() && (100 * position()) / duration()"
        (input)="player.currentTime = track.valueAsNumber; position.set(track.valueAsNumber)"
      />
      <small>
        <span class="vm-cut" dir="auto">{{ isUnreadable() ? 'Download to listen' : title() }}</span>
        <span class="facts">{{ facts() }}</span>
      </small>
    </div>
  `,
})
export class AudioPlayer {
  readonly message = input.required<RelayJson>();

  protected readonly hydration = inject(MediaHydration);

  protected readonly icons = { play, pause, download: downloadOutline };
  protected readonly files = sameFiles(this.message);
  protected readonly isUploading = computed(() => isUploadUnfinished(this.message()));
  protected readonly isPlaying = linkedSignal({ source: this.files, computation: () => false });
  protected readonly isUnreadable = linkedSignal({ source: this.files, computation: () => false });
  /** Seconds, like the duration, which is the sender's word until the file tells its own. */
  protected readonly position = linkedSignal({ source: this.files, computation: () => 0 });
  protected readonly duration = linkedSignal(() => Math.max(0, Number(contentOf(this.files()).duration) || 0));

  private readonly isVoice = computed(() => this.message().contentType === MessageContentType.voice);
  /** The file name of a recording says nothing. */
  protected readonly title = computed(() => (!this.isVoice() && contentOf(this.message()).name) || messageNameOf(this.message()));
  protected readonly facts = computed(() => {
    const seconds = this.position() > 0 ? Math.floor(this.position()) : Math.round(this.duration());
    const time = `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
    return [!this.isVoice() && formatBytes(contentOf(this.message()).size), time].filter(Boolean).join(' · ');
  });

  protected toggle(player: HTMLAudioElement): void {
    // A start is refused when it is paused at once; a file that can't be played raises "error" by itself.
    if (player.paused) player.play().catch(() => undefined);
    else player.pause();
  }

  /** A recording may not know its length before it has been played through. */
  protected onDurationChange(seconds: number): void {
    if (Number.isFinite(seconds)) this.duration.set(seconds);
  }
}
