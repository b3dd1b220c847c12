export * as AppUtils from './app-utils';
export * as ConversationUtils from './conversation-utils';
export * as NotificationUtils from './notification-utils';
