import type { RelayJson } from '@core/records';

/** The messages under way, from the moment they leave their place until the pointer lets go. */
export interface DragForwardSession {
  /** In the order in which they stand in their column. Never empty. */
  readonly messages: readonly RelayJson[];
  /** The one whose handle was taken. */
  readonly sourceMessageId: string;
  readonly conversationId: string;
  /** The root of the thread that their column shows. */
  readonly threadId: string | null;
  readonly sourceColumnId: string;
  /** The element of their column. */
  readonly sourceArea: Element;
  /** All of them may be deleted. */
  readonly canDelete: boolean;
}

interface Destination {
  readonly conversationId: string;
  /** Null in the sidebar. */
  readonly columnId: string | null;
  /** The root of the thread that the copies go into. */
  readonly threadId: string | null;
  /** Of the conversation, or of the thread that a row of the sidebar stands for. */
  readonly name: string;
}

export interface ForwardTarget extends Destination {
  readonly mode: 'forward';
}

/** The copies become attachments of a message, or replies in its thread. */
export interface MessageTarget extends Destination {
  readonly mode: 'attach' | 'reply';
  readonly targetMessageId: string;
  readonly senderName: string;
}

/** What letting go would do. `element` is marked while it is the target. */
export type DragForwardHoverTarget = (
  ForwardTarget | MessageTarget | { readonly mode: 'delete' } | { readonly mode: 'cancel' }
) & {
  readonly element?: Element;
};

/** Tells what the element under the pointer stands for. It runs at every move, so it asks nothing that is stored. */
export type DropResolver = (hit: Element, session: DragForwardSession) => DragForwardHoverTarget | null;

/** Where something is said about a drop. It stays within `bounds` or, without any, within the window. */
export interface DropPoint {
  readonly x: number;
  readonly y: number;
  readonly bounds?: DOMRect | null;
}

export interface Caption {
  readonly text: string;
  /** Data of the icon package. */
  readonly icon: string;
}
