import { type Conversation, resolveMessageTimestamp } from '@core/conversations/conversation';
import { AppUtils } from '@core/utils';

const DAY = new Intl.DateTimeFormat('en-US', { month: 'short', day: 'numeric' });

type Previewed = Pick<Conversation, 'lastMessageObj' | 'threadLastMsgUpdateTime'>;

/** The time that a row shows and is sorted by: of its last message or its last reply in a thread; 0 without either. */
export function getListItemDisplayTime(conversation: Previewed): number {
  return Math.max(lastMessageTime(conversation), conversation.threadLastMsgUpdateTime);
}

/** The preview of that message, as an HTML fragment. */
export function getLastMessage(conversation: Conversation): string {
  const isReplyNewer = conversation.threadLastMsgUpdateTime > lastMessageTime(conversation);
  return (isReplyNewer && conversation.threadLastMessage) || conversation.lastMessage;
}

/** "9:05 AM" today, then "Yesterday", "Mar 5", and in another year "Dec 31 2023". */
export function customDate(time: number): string {
  if (AppUtils.isToday(time)) return AppUtils.getClockTime(time);
  if (AppUtils.isYesterday(time)) return 'Yesterday';
  const year = new Date(time).getFullYear();
  if (Number.isNaN(year)) return '';
  return year === new Date().getFullYear() ? DAY.format(time) : `${DAY.format(time)} ${year}`;
}

export function getHueValueFromTeamId(teamId: string): number {
  return teamId.split('').reduce((sum, unit) => sum + unit.charCodeAt(0), 0) % 360;
}

function lastMessageTime({ lastMessageObj }: Previewed): number {
  return lastMessageObj ? resolveMessageTimestamp(lastMessageObj) : 0;
}
