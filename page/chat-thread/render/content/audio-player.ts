import {
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  type ElementRef,
  inject,
  input,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { formatBytes } from '@core/messages/content-json';
import { contentOf, isUploadUnfinished, MessageContentType, type RelayJson } from '@core/records';
import { sameFiles, type Sound, soundNameOf, Sounds, UploadProgressStatusUiComponent } from '@media';
import { Icon } from '@ui/icon';
import { downloadOutline, pause, play } from 'ionicons/icons';
import { ChatThreadState } from '../../core';
import { MediaHydration } from '../media-hydration';
import { MediaMark } from './media-mark';

/** A voice message or a piece of audio: play and pause, a track to move along, and its length. */
@Component({
  selector: 'app-audio-player',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon, MediaMark, UploadProgressStatusUiComponent],
  host: { class: 'vm-file' },
  styleUrl: './audio-player.css',
  template: `
    @let isReady = sound()?.state() === 'ready';
    @if (isUploading()) {
      <app-upload-progress-status-ui [message]="message()" />
    } @else if (isUnreadable()) {
      <button type="button" class="vm-ring" aria-label="Download" (click)="hydration.downloadFileToDirectory(message())">
        <app-icon class="vm-icon--sm" [icon]="icons.download" />
      </button>
    } @else if (isReady) {
      <button
        #button
        type="button"
        class="vm-ring"
        [attr.aria-label]="isPlaying() ? 'Pause' : 'Play'"
        (click)="sound()?.toggle()"
      >
        <app-icon class="vm-icon--sm" [class.play]="!isPlaying()" [icon]="isPlaying() ? icons.pause : icons.play" />
      </button>
    } @else {
      <app-media-mark [message]="message()" />
    }
    <div>
      <input
        #track
        type="range"
        aria-label="Position"
        step="any"
        [max]="duration() || 1"
        [value]="position()"
        [disabled]="!isReady"
        [style.--played.%]="duration() && (100 * position()) / duration()"
        (input)="sound()?.seek(track.valueAsNumber)"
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
  private readonly files = sameFiles(this.message);
  protected readonly isUploading = computed(() => isUploadUnfinished(this.message()));
  protected readonly sound = signal<Sound | null>(null);
  protected readonly isPlaying = computed(() => !!this.sound()?.isPlaying());
  protected readonly isUnreadable = computed(() => this.sound()?.state() === 'unreadable');
  protected readonly position = computed(() => this.sound()?.position() ?? 0);
  /** The sender's word until the file tells its own. */
  protected readonly duration = computed(
    () => this.sound()?.duration() || Math.max(0, Number(contentOf(this.message()).duration) || 0),
  );
  private readonly button = viewChild<ElementRef<Element>>('button');

  private readonly isVoice = computed(() => this.message().contentType === MessageContentType.voice);
  protected readonly title = computed(() => soundNameOf(this.message()));
  protected readonly facts = computed(() => {
    const seconds = this.position() > 0 ? Math.floor(this.position()) : Math.round(this.duration());
    const time = `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
    return [!this.isVoice() && formatBytes(contentOf(this.message()).size), time].filter(Boolean).join(' · ');
  });

  constructor() {
    const [sounds, state] = [inject(Sounds), inject(ChatThreadState)];
    effect((onCleanup) => {
      const message = this.files();
      const sound = untracked(() => sounds.take(message));
      this.sound.set(sound);
      onCleanup(() => sounds.leave(sound));
    });
    effect((onCleanup) => {
      const [sound, button] = [this.sound(), this.button()?.nativeElement];
      if (sound?.isPlaying() && button && state.isOpenToView()) onCleanup(untracked(() => sound.watch(button)));
    });
  }
}
