/*
 * Turns a conversation into a launch request and passes it to CallsLauncher. A one-to-one chat
 * goes out at once, while a group waits for ParticipantPicker; both paths end in send, which
 * builds the final parameters. The 3-D world takes a separate way, through the browser.
 */
import { inject, Injectable, type Signal } from '@angular/core';
import { CallsLauncher } from '@account/sync/calls-launcher.service';
import type { Conversation } from '@core/conversations/conversation';
import { environment } from '@core/environment';
import type { User } from '@core/records';
import { ShellBridge } from '@core/shell/shell-bridge';
import { UserState } from '@core/state/user-state';
import { type CallLaunchParameters, constructHalyardParameters } from '@account/sync/call-requests';
import { ParticipantPicker } from '../picker/participant-picker';

/**
 * Laid over the request when a group call is confirmed with nobody picked.
 */
const OPEN_MEETING = { callType: 1, huddle_push: true, always_on: true, enableCamera: false } as const;

/** Asks the calls program to call a person or a group, and opens a group's 3-D world. No answer comes back. */
@Injectable({ providedIn: 'root' })
export class CallStart {
  private readonly users = inject(UserState);
  private readonly callsLauncher = inject(CallsLauncher);
  private readonly shellBridge = inject(ShellBridge);
  private readonly picker = inject(ParticipantPicker);

  /** In a group, asks first whom of its other members to call. */
  async onPhoneCallV2(conversation: Conversation, otherMembers: Signal<User[]>, isVideo: boolean): Promise<void> {
    const { id, avatar, team } = conversation;
    const call = { callType: isVideo ? 1 : 0, callDirection: 2 } as const;
    if (conversation.type !== 'group') {
      const name = this.users.getUserFromState(id)?.serverName ?? '';
      return this.send({ ...call, participantList: [{ linkId: id, id, name, avatarUrl: avatar ?? '' }] });
    }
    // A missing result ends the call here without a request. An empty list is different: it goes
    // on and becomes an open meeting.
    const members = await this.picker.pickForCall(conversation, otherMembers);
    if (!members) return;
    const participantList = members.map(({ linkId, id, serverName, photo }) => ({
      linkId,
      id,
      name: serverName ?? '',
      avatarUrl: photo ?? '',
    }));
    // The spread comes last so that its callType wins: a voice call with nobody picked starts with
    // callType 0 and goes out with 1. With two members picked the condition is false, which
    // spreads nothing, and callType stays 0.
    this.send({ ...call, participantList, groupId: id, teamId: team?.teamId ?? null, ...(members.length === 0 && OPEN_MEETING) });
  }

  /**
   * Does nothing for a conversation without a worldId. The id is encoded, so that a character such
   * as & cannot start another query parameter.
   */
  onMetaVerseInit({ worldId }: Conversation): void {
    if (worldId) this.shellBridge.openInBrowser(`${environment.metaVerseBaseUrl}?world_id=${encodeURIComponent(worldId)}`);
  }

  private send(request: CallLaunchParameters): void {
    this.callsLauncher.request(constructHalyardParameters(request));
  }
}
