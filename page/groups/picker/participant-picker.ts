import { inject, Injectable } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import type { User } from '@core/records';
import { Overlays } from '@ui/overlays';
import { People } from '../people/people';
import type { ParticipantListMode } from './participant-list-modal.component';

export const PARTICIPANT_LIST_ID = 'participant-list-modal';

export interface PeopleToPick {
  /** In the order to show; a signal is followed while the dialog is open. Left out: the people of `threadInfo`. */
  members?: readonly User[] | (() => readonly User[]);
  /** Gives the roles. The dialog closes when the user is not, or no longer, in this group. */
  threadInfo?: Conversation | null;
}

/** Opens the participant list. A pick answers nothing when it is given up. */
@Injectable({ providedIn: 'root' })
export class ParticipantPicker {
  private readonly overlays = inject(Overlays);
  private readonly people = inject(People);

  /** Oneself is offered too. */
  pickPeople(request: PeopleToPick & { selectedMembers?: readonly User[] }): Promise<User[] | undefined> {
    return this.open('several', request);
  }

  /** Somebody other than oneself. */
  async pickPerson(request: PeopleToPick): Promise<User | undefined> {
    return (await this.open('one', request))?.[0];
  }

  /** Nobody stands for a meeting that is open to the whole group. */
  pickForCall(threadInfo: Conversation, members: () => readonly User[]): Promise<User[] | undefined> {
    return this.open('call', { threadInfo, members });
  }

  /** The members of a group, or the people banned from it, each with their options. */
  async openParticipantListModal(threadInfo: Conversation, openBanlist = false): Promise<void> {
    if (openBanlist) await this.open('banned', { threadInfo, members: () => this.people.bannedFrom(threadInfo) });
    else await this.open('members', { threadInfo });
  }

  private async open(mode: ParticipantListMode, request: PeopleToPick): Promise<User[] | undefined> {
    const { ParticipantListModalComponent } = await import('./participant-list-modal.component');
    if (this.overlays.isModalOpen(PARTICIPANT_LIST_ID)) return undefined;
    const { members: given, threadInfo } = request;
    const members = typeof given === 'function' ? given : () => given ?? (threadInfo ? this.people.membersOf(threadInfo) : []);
    const dialog = this.overlays.open<User[]>(ParticipantListModalComponent, {
      id: PARTICIPANT_LIST_ID,
      ariaLabel: 'Search Participants',
      inputs: { ...request, mode, members },
    });
    return (await dialog.didDismiss).data;
  }
}
