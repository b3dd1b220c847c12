export * from '../conversations/conversation-records';
export * from '../conversations/group-events';
export * from '../messages/message-facts';
