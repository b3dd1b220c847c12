import { computed, inject, Injectable } from '@angular/core';
import { WindowEvents } from '@account/host/window-events.service';
import { formatMemberCount } from '@core/conversations/conversation-preview';
import { MentionNames } from '@core/messages/mention-names';
import { contentOf, MessageContentType } from '@core/records';
import { TeamState } from '@core/state/team-state';
import { Today } from '@core/state/today';
import { ConnectionState } from '@relay/connection/connection-state';
import { ChatThreadState, Presence } from '../core';
import { lastSeenLabel } from './header-labels';

/** The texts of a column's header and announcement strip. */
@Injectable()
export class HeaderItems {
  private readonly state = inject(ChatThreadState);
  private readonly presence = inject(Presence);
  private readonly connections = inject(ConnectionState);
  private readonly teams = inject(TeamState);
  private readonly mentionNames = inject(MentionNames);
  private readonly today = inject(Today);

  readonly infoTickerActive = inject(WindowEvents).isShown;

  readonly fullName = computed(() => {
    const { fullName, name } = this.state.currentSelectedConversation();
    return this.state.peer()?.fullName || fullName || name || '';
  });
  readonly avatar = computed(() => this.state.peer()?.photo || this.state.currentSelectedConversation().avatar);

  /** What kind of thread it is. */
  readonly threadTitle = computed(() => {
    const root = this.state.currentThreadRootMessage();
    if (root?.contentType !== MessageContentType.note) return 'Thread';
    return contentOf(root).noteType === 'Task' ? 'Task' : 'Note';
  });

  /** The line under the name; several items take turns. */
  readonly infoItems = computed(() => {
    const isGone = this.state.isUserAlreadyDeleted();
    if (!this.connections.mqttConnected() && !isGone) return ['Waiting for network...'];
    if (!this.state.isConversationColumn()) return [this.fullName(), this.teamName()].flatMap((item) => item || []);
    if (isGone) return [];
    return this.state.isGroup() ? this.groupInfoItems() : this.presenceInfoItems();
  });

  /** Markdown; empty when there is none to show. */
  readonly announcement = computed(() => {
    if (!this.state.isConversationColumn() || this.state.hasLeftGroup()) return '';
    return (this.state.peer() ?? this.state.currentSelectedConversation()).announcement ?? '';
  });
  /** Its lines stay apart. */
  readonly announcementText = computed(() => {
    const lines = this.announcement().split('\n');
    return lines.map((line) => this.mentionNames.getFilteredChatMsgForNotification(line)).join('\n');
  });

  private groupInfoItems(): string[] {
    if (this.state.hasLeftGroup()) return [];
    const { memberCount } = this.state.currentSelectedConversation();
    return [this.teamName(), memberCount && formatMemberCount(memberCount)].flatMap((item) => item || []);
  }

  private teamName(): string | undefined {
    const { team } = this.state.currentSelectedConversation();
    return team ? this.teams.teamListMapById()[team.teamId]?.teamName : undefined;
  }

  private presenceInfoItems(): string[] {
    const lastSeen = this.presence.lastSeen();
    if (this.state.isBlocked() || lastSeen === null) return [];
    return [this.presence.isOnline() ? 'online' : lastSeenLabel(lastSeen, new Date(this.today.date()))];
  }
}
