import { createCipheriv, randomBytes } from 'node:crypto';
import { type MessageContent, MessageContentType } from '@core/records';
import { SCRIPTED_AGENT } from '../addresses';
import { sample } from '../project';
import type { Draft } from './drafts';
import type { RestClient } from './rest-client';

export interface Attachment {
  contentType: MessageContentType;
  details: MessageContent;
  content?: () => Buffer;
  thumbnail?: () => Buffer;
}

const CARD = ['BEGIN:VCARD', 'VERSION:3.0', 'FN:Harbour Boat Hire', 'TEL;TYPE=CELL:+12025550177', 'END:VCARD', ''].join('\r\n');
const sized = (width: number, height: number) => ({ width, height, aspectRatio: width / height });
const smallLake = () => sample('lake-small.jpg');
const file = (contentType: MessageContentType, name: string, type: string, more: MessageContent = {}): Attachment => ({
  contentType,
  details: { name, type, ...more },
  content: () => sample(name),
  ...(more.width && { thumbnail: smallLake }),
});

const ATTACHMENTS = {
  picture: file(MessageContentType.image, 'lake.jpg', 'image/jpeg', sized(960, 640)),
  video: file(MessageContentType.video, 'lake.mp4', 'video/mp4', { ...sized(480, 320), duration: 4 }),
  /** Its player finds nothing but sound. */
  'unreadable video': file(MessageContentType.video, 'voice.m4a', 'video/mp4', { ...sized(480, 320), duration: 4 }),
  gif: file(MessageContentType.giphy, 'lake.gif', 'image/gif', { ...sized(180, 120), mediaId: 'lake' }),
  voice: file(MessageContentType.voice, 'voice.m4a', 'audio/mp4', { duration: 4 }),
  audio: file(MessageContentType.audio, 'voice.m4a', 'audio/mp4', { duration: 4, name: 'jingle.m4a' }),
  file: file(MessageContentType.file, 'launch-plan.pdf', 'application/pdf'),
  contact: { ...file(MessageContentType.contact, 'Harbour Boat Hire.vcf', 'text/x-vcard'), content: () => Buffer.from(CARD) },
};

export type AttachmentKind = keyof typeof ATTACHMENTS;

export interface LinkedPage {
  url: string;
  title: string;
  description: string;
}

/** Enciphers the sample of that kind, uploads it, and gives the message that names it. */
export function attachment(rest: RestClient, conversationId: string, kind: AttachmentKind): Promise<Draft> {
  return upload(rest, conversationId, ATTACHMENTS[kind]);
}

export async function webLink(rest: RestClient, conversationId: string, { url, title, description }: LinkedPage): Promise<Draft> {
  const picture = { ...sized(480, 320), thumbWidth: 480, thumbHeight: 320, thumbUrl: '' };
  const page = { url, baseUrl: new URL(url).hostname, name: title, description, hasVideo: false };
  const details = { ...page, ...picture, uploadAsyncStatus: '', uploadPercentage: 0 };
  return {
    ...(await upload(rest, conversationId, { contentType: MessageContentType.webLink, details, thumbnail: smallLake })),
    msg: url,
  };
}

export async function upload(rest: RestClient, conversationId: string, given: Attachment): Promise<Draft> {
  const [key, iv] = [randomBytes(32), randomBytes(12)];

  async function store(plain: Buffer | undefined): Promise<{ ids: string[]; urls: string[] }> {
    if (!plain) return { ids: [], urls: [] };
    const wish = { file_id: given.details.name, file_type: 'upload', target_id: conversationId, target_type: 'user' };
    const place = await rest.request<{ url: string; filePath: string; readUrl: string }>(
      'POST',
      '/helpers/file-upload-url/public',
      wish,
    );
    const cipher = createCipheriv('aes-256-gcm', key, iv);
    const body = Buffer.concat([cipher.update(plain), cipher.final(), cipher.getAuthTag()]);
    const response = await fetch(place.url, { method: 'PUT', body, headers: SCRIPTED_AGENT });
    if (!response.ok) throw new Error(`the storage answered ${response.status}`);
    return { ids: [place.filePath], urls: [place.readUrl] };
  }

  const plain = given.content?.();
  const [content, thumbnail] = await Promise.all([store(plain), store(given.thumbnail?.())]);
  const usual = {
    size: plain?.length ?? 0,
    duration: 0,
    width: 0,
    height: 0,
    aspectRatio: 0,
    uploadAsyncStatus: 1,
    uploadFrom: '',
  };
  return {
    contentType: given.contentType,
    contentJson: { ...usual, ...given.details },
    attachmentAlgorithm: 'AES-GCM',
    attachmentKey: key.toString('base64'),
    attachmentIV: iv.toString('base64'),
    contentRemoteFileIds: content.ids,
    contentUrls: content.urls,
    thumbRemoteFileIds: thumbnail.ids,
    thumbUrls: thumbnail.urls,
  };
}
