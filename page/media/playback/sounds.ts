import { effect, inject, Injectable, signal, untracked } from '@angular/core';
import { fileKeyOf } from '@core/files/attachment-transfer';
import { isTombstone, type RelayJson } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { Toasts } from '@ui/overlays';
import { filter, map, merge } from 'rxjs';
import { MediaLoader } from '../loading/media-loader';
import { Playback } from './playback';
import { Sound, soundNameOf } from './sound';

/**
 * The sounds of messages. Rows only show them: what plays goes on when its row has left, and can be paused at the window's edge
 * as long as no row in sight offers that.
 */
@Injectable({ providedIn: 'root' })
export class Sounds {
  private readonly loader = inject(MediaLoader);
  private readonly playback = inject(Playback);

  private readonly sounds = signal<readonly Sound[]>([]);
  /** In seconds, by message id: where those half heard had got to. */
  private readonly positions = new Map<string, number>();

  constructor() {
    const [users, toasts] = [inject(UserState), inject(Toasts)];
    effect(() => {
      const unused = this.sounds().filter((sound) => !sound.isInUse());
      untracked(() => unused.forEach((sound) => this.drop(sound)));
    });
    effect((onCleanup) => {
      const sound = this.sounds().find(({ isPlaying }) => isPlaying());
      if (!sound || sound.isInSight()) return;
      const { message } = sound;
      const sender = users.isMe(message) ? 'You' : users.senderNameOf(message);
      const text = [soundNameOf(message), sender].filter(Boolean).join(' · ');
      onCleanup(untracked(() => toasts.keep(text, { label: 'Pause', run: () => sound.pause() })));
    });

    const { singleMessageDelete$, signedOut$ } = inject(DataShareService);
    const changes$ = inject(DbOperationService).messageTable.onMessageDbChanges();
    const deleted$ = changes$.pipe(filter((message) => isTombstone(message)));
    merge(singleMessageDelete$, deleted$.pipe(map(({ messageId }) => messageId))).subscribe((id) =>
      this.pause(({ message }) => message.messageId === id),
    );
    signedOut$.subscribe(() => this.pause(() => true));
  }

  /** The same one for all who show the message, each of whom gives it back by `leave`. */
  take(message: RelayJson): Sound {
    const sound = this.sounds().find((known) => hasSameFile(known.message, message)) ?? this.add(message);
    sound.rows.update((rows) => rows + 1);
    if (sound.state() === 'missing') this.load(sound, message);
    return sound;
  }

  leave(sound: Sound): void {
    sound.rows.update((rows) => rows - 1);
  }

  private add(message: RelayJson): Sound {
    const sound = new Sound(message, this.playback, this.positions.get(message.messageId));
    this.sounds.update((sounds) => [...sounds, sound]);
    this.load(sound, message);
    return sound;
  }

  private load(sound: Sound, message: RelayJson): void {
    sound.state.set('loading');
    void this.loader.content(message).then((file) => this.sounds().includes(sound) && sound.load(file));
  }

  private drop(sound: Sound): void {
    this.positions.set(sound.message.messageId, sound.position());
    this.sounds.update((sounds) => sounds.filter((other) => other !== sound));
    sound.release();
  }

  private pause(isMeant: (sound: Sound) => boolean): void {
    for (const sound of this.sounds().filter(isMeant)) sound.pause();
  }
}

/** Until it is up, a file has no address. */
function hasSameFile(known: RelayJson, message: RelayJson): boolean {
  return known.messageId === message.messageId && ['', fileKeyOf(message)].includes(fileKeyOf(known));
}
