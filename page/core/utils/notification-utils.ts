import { MessageContentType } from '../records';

/** What stands before the text in a notification; for a call it is the whole text. */
export const notificationBodyMessageIcon: Partial<Record<MessageContentType | 'Attachment', string>> = {
  [MessageContentType.image]: '📷 ',
  [MessageContentType.camera]: '📷 ',
  [MessageContentType.video]: '🎥 ',
  [MessageContentType.audio]: '🎵 ',
  [MessageContentType.voice]: '🎙️ ',
  [MessageContentType.giphy]: '🔮 ',
  [MessageContentType.contact]: '👤 ',
  [MessageContentType.file]: '📄 ',
  [MessageContentType.document]: '📄 ',
  Attachment: '📄 ',
  [MessageContentType.webLink]: '🔗 ',
  [MessageContentType.call]: 'Check your phone to answer',
  [MessageContentType.text]: '',
};

export function isNotificationPermissionGranted(): boolean {
  return typeof Notification !== 'undefined' && Notification.permission === 'granted';
}
