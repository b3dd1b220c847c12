import { Subject } from 'rxjs';
import type { Conversation } from '../conversations/conversation';
import type { GroupDetailsPayload } from '../conversations/conversation-records';

/** What the parts of the page tell each other. The streams live as long as the page: subscribe once. */
export abstract class AppStreams {
  /** The account's state was dropped; whoever holds some of it drops that too. */
  readonly signedOut$ = new Subject<void>();

  /** The id of a conversation whose preferences, name, members or settings were saved. */
  readonly convoChange = new Subject<string>();
  /** The id of a message that was removed from this device. */
  readonly singleMessageDelete$ = new Subject<string>();
  /** The messages of a conversation that were removed from this device together. */
  readonly historyDeleted$ = new Subject<{ conversationId: string; messageIds: string[] }>();
  readonly leftConversationIds$ = new Subject<string>();
  readonly chatThreadComposerFocusRequest$ = new Subject<{ conversationId: string; reason: string }>();
  /** Asks the open column of the conversation with this id to show its newest message. */
  readonly forceScrollToBottom = new Subject<string>();
  /** Asks the sidebar to open a conversation as if its row had been pressed. */
  readonly selectConvoFromShareFileModal$ = new Subject<Conversation>();
  /** Asks the page to show a person's information in the column of the conversation `conversationRefId`. */
  readonly userProfileRequested$ = new Subject<{ id: string; conversationRefId: string }>();
  /** Asks the page to open a chat, where it can in place of the conversation from which it was asked for. */
  readonly sendMessageRequested$ = new Subject<{ conversation: Conversation; currentConversationId: string }>();
  /** The group of an invitation, once the person is in it. */
  readonly onOpenConversationFromShareUrl$ = new Subject<{ id: string }>();
  readonly userDeleted$ = new Subject<{ isUserDeleted: boolean; userId: string }>();

  /** Whether the topics of the group list could be subscribed. */
  readonly groupTopicSubscriptionObserver$ = new Subject<boolean>();
  readonly teamTopicSubscriptionObserver$ = new Subject<boolean>();
  /** The list of groups or of teams is loaded, so that pending work can be judged and repeated. */
  readonly pendingTaskExecutionObserver = new Subject<void>();
  readonly groupDetailsPayload$ = new Subject<GroupDetailsPayload>();
}
