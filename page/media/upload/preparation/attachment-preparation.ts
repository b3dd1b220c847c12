import { inject, Injectable } from '@angular/core';
import { generateImageThumb, getWholeImage, isHeicFile, type ScaledPicture } from '@core/files/pictures';
import { LoggerService } from '@core/logging/logger.service';
import { type MessageContent, MessageContentType as Type, type Preparation } from '@core/records';
import { getDeviceId } from '@core/device/stored-keys';
import { isMoving, isPlainFile, previewOf, smallerCopyOf, typeOfCopy } from './chosen-files';
import { generateVideoThumb, getAudioOrVideoDuration } from './media-utils';
import { filmWithoutNotes } from './film-notes';
import { pictureWithoutNotes } from './picture-notes';
import { ShellMedia } from './shell-media';

/** A file as it was chosen. Of an earlier attempt's only the path may be at hand, and reading it takes the page long. */
export interface Original extends Pick<File, 'name' | 'type'> {
  /** Empty for a file that doesn't lie on the disk. */
  readonly path: string;
  read(): Promise<File>;
}

/** A file as it will be sent, still plain. */
export interface PreparedFile {
  contentType: Type;
  content: MessageContent;
  file: File;
  thumbnail: Blob | null;
  /** A bubble can show or play these very bytes. */
  isShowable: boolean;
}

type Form = Pick<PreparedFile, 'contentType' | 'file'> & { thumb?: ScaledPicture; size?: number; type?: string };

const SHOWN_EVERYWHERE = /^image\/(jpe?g|png|webp)$/;
/** Said of every file that has no size in pixels. */
const USUAL_SIZE = { width: 500, height: 374 };
const TELLING_BYTES = 4100;

/** Decides what kind of message a file becomes, makes it smaller, and makes its thumbnail. Needs no connection. */
@Injectable({ providedIn: 'root' })
export class AttachmentPreparation {
  private readonly shell = inject(ShellMedia);
  private readonly loggerService = inject(LoggerService);

  /** Rejects only when the file can't be read, and after an abort: a picture or film that can't be decoded becomes a plain file. */
  async prepare(original: Original, preparation: Preparation = 'smaller', signal: AbortSignal): Promise<PreparedFile> {
    signal.throwIfAborted();
    let reading: Promise<File> | undefined;
    const read = () => (reading ??= original.read().then(withType));
    const form = await this.formOf({ ...original, read }, preparation, signal).catch(async (error): Promise<Form> => {
      signal.throwIfAborted();
      const file = await read();
      this.loggerService.warn('FileUploadService: the file could not be decoded, uploading as file..', error);
      return { contentType: Type.file, file, type: 'File' };
    });
    const { contentType, thumb, size, type } = form;
    const isFilm = form.file.type.startsWith('video/');
    const file = isFilm && preparation !== 'as it is' ? await filmWithoutNotes(form.file) : form.file;
    const { width, height } = thumb ?? USUAL_SIZE;
    const content: MessageContent = {
      type: type ?? file.type,
      name: file.name,
      size: size ?? file.size,
      duration: await durationOf(file),
      width,
      height,
      aspectRatio: width / height,
      uploadAsyncStatus: 1,
      uploadFrom: getDeviceId() ?? '',
      ...(contentType === Type.giphy && { mediaId: file.name.split('.')[0] }),
    };
    const thumbnail = thumb?.picture ?? (contentType === Type.file ? await previewOf(await read()) : null);
    return { contentType, content, file, thumbnail, isShowable: contentType !== Type.file && !(await isHeicFile(file)) };
  }

  private async formOf(original: Original, preparation: Preparation, signal: AbortSignal): Promise<Form> {
    if (preparation === 'as it is') return { contentType: Type.file, file: await original.read() };
    const isActualSize = preparation === 'actual size';
    const { path } = original;
    const type = original.type || (await original.read()).type;
    if (type.startsWith('video/') && !isPlainFile({ type })) {
      const film = (!isActualSize && (await this.convert('video', { ...original, type }, signal))) || (await original.read());
      return { contentType: Type.video, file: film, thumb: await generateVideoThumb(film) };
    }
    const file = await original.read();
    if (isPlainFile(file)) return { contentType: Type.file, file };
    if (await isMoving(file)) return { contentType: Type.giphy, file, thumb: await generateImageThumb(file) };
    if (!file.type.startsWith('image/')) return { contentType: file.type.startsWith('audio/') ? Type.audio : Type.file, file };
    if (!isActualSize) return this.pictureOf(file, path, signal);
    const bare = await pictureWithoutNotes(file).catch(() => wholeCopyOf(file));
    return { contentType: Type.image, file: bare, thumb: await generateImageThumb(bare) };
  }

  private async pictureOf(original: File, path: string, signal: AbortSignal): Promise<Form> {
    const { name, type } = original;
    // The shell knows more kinds, and HEIC takes it far less time, but of others it can't tell which way up they are.
    const fromShell = async () => smallerCopyOf((await this.convert('image', { name, type, path }, signal)) ?? original, type);
    const smaller = (await isHeicFile(original)) ? fromShell() : smallerCopyOf(original).catch(fromShell);
    const { picture, thumbnail, width, height } = await smaller;
    const copy = fileOf(picture, name);
    const isSmaller = picture.size < original.size || !SHOWN_EVERYWHERE.test(type);
    const file = isSmaller ? copy : await pictureWithoutNotes(original).catch(() => copy);
    return { contentType: Type.image, file, size: original.size, thumb: { picture: thumbnail, width, height } };
  }

  /**
   * Null for what stays as it is. Without a path the shell would take the picture on the clipboard, which may long be another than
   * the one pasted.
   */
  private async convert(kind: 'image' | 'video', file: Omit<Original, 'read'>, signal: AbortSignal): Promise<File | null> {
    if (!file.path) return null;
    return this.shell.compress(kind, file, signal).catch(() => {
      signal.throwIfAborted();
      return null;
    });
  }
}

/** Every pixel, encoded anew. */
async function wholeCopyOf(original: File): Promise<File> {
  const { picture } = await getWholeImage(original, typeOfCopy(original.type));
  return fileOf(picture, original.name);
}

/** Reads the file's beginning in any case, which fails for a folder and for a file that is gone. */
async function withType(file: File): Promise<File> {
  const head = await (file.size > 0 ? file.slice(0, TELLING_BYTES) : file).arrayBuffer();
  if (file.type) return file;
  const detected = await import('file-type').then(({ fileTypeFromBuffer }) => fileTypeFromBuffer(head)).catch(() => undefined);
  return detected ? new File([file], file.name, { type: detected.mime }) : file;
}

async function durationOf(file: File): Promise<number | null> {
  const [kind] = file.type.split('/');
  return kind === 'audio' || kind === 'video' ? getAudioOrVideoDuration(file, kind).catch(() => null) : null;
}

/** Its name has the extension of the type that the encoder wrote. */
function fileOf(picture: Blob, originalName: string): File {
  const { type } = picture;
  const name = `${originalName.replace(/(?<=.)\.[^.]*$/, '')}.${type === 'image/jpeg' ? 'jpg' : type.split('/')[1]}`;
  return new File([picture], name, { type });
}
