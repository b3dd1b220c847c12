/** What a player finds out about a sound or a film. A file that it can't play rejects. */
import { type ScaledPicture, scalePicture } from '@core/files/pictures';

const FRAME_SCALE = 0.7;
/** A player may neither load a broken file nor report it. */
const PATIENCE_MS = 20_000;

/** In whole seconds; null for a recording that doesn't tell it. */
export function getAudioOrVideoDuration(file: Blob, kind: 'audio' | 'video'): Promise<number | null> {
  return withPlayer(document.createElement(kind), file, 'loadedmetadata', ({ duration }) =>
    Number.isFinite(duration) ? Math.floor(duration) : null,
  );
}

/** The first frame, with the film's own size. */
export async function generateVideoThumb(file: Blob): Promise<ScaledPicture> {
  const frame = await withPlayer(document.createElement('video'), file, 'seeked', (video) => createImageBitmap(video));
  try {
    const maxLongerSide = Math.max(frame.width, frame.height) * FRAME_SCALE;
    return await scalePicture(frame, { maxLongerSide, type: 'image/jpeg', quality: 0.7 });
  } finally {
    frame.close();
  }
}

async function withPlayer<Player extends HTMLMediaElement, Result>(
  player: Player,
  file: Blob,
  readyEvent: 'loadedmetadata' | 'seeked',
  read: (player: Player) => Result | Promise<Result>,
): Promise<Result> {
  const src = URL.createObjectURL(file);
  try {
    await new Promise((resolve, reject) => {
      const fail = () => reject(new Error('The file could not be played'));
      AbortSignal.timeout(PATIENCE_MS).addEventListener('abort', fail);
      player.addEventListener('error', fail);
      player.addEventListener(readyEvent, resolve);
      // Only after a seek is a frame sure to be there for drawing.
      player.addEventListener('loadedmetadata', () => (player.currentTime = 0));
      Object.assign(player, { muted: true, preload: 'metadata', src });
    });
    return await read(player);
  } finally {
    player.removeAttribute('src');
    player.load();
    URL.revokeObjectURL(src);
  }
}
