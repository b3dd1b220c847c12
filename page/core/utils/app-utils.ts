export {
  generateConversationSortingId,
  generateMessageOrderId,
  generateMessageSortingId,
  generateMessageSortingIdForUpdate,
  generateThreadSortingId,
  isJson,
  tryParse,
} from '../records';
export { isSmallGroup } from '../conversations/conversation-records';
export * from '../files/file-kinds';
export * from '../files/media-rules';
export * from '../files/mime-types';
export * from './call-requests';
export * from './dates';
export * from './lists';
export * from './platform';
export * from './stored-keys';
export * from './text-patterns';
export * from './youtube';
