import { inject, Injectable, type Type, type WritableSignal } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import type { User } from '@core/records';
import { type Dismissal, type OverlayHandle, Overlays } from '@ui/overlays';
import { AddParticipantsModalComponent } from '../members/add-participants-modal.component';
import { People } from '../people/people';
import { type ParticipantListMode, ParticipantListModalComponent } from './participant-list-modal.component';

const PARTICIPANT_LIST_ID = 'participant-list-modal';
const ADD_PARTICIPANTS_ID = 'add-participants-modal';

export interface PeopleToPick {
  /** In the order to show; a signal is followed while the dialog is open. Left out: the people of `threadInfo`. */
  members?: readonly User[] | (() => readonly User[]);
  /** Gives the roles. The dialog closes when the user is not, or no longer, in this group. */
  threadInfo?: Conversation | null;
}

type Inputs = Pick<PeopleToPick, 'threadInfo'> & Record<string, unknown>;

/** Opens the dialogs that list people. A pick answers nothing when it is given up. */
@Injectable({ providedIn: 'root' })
export class ParticipantPicker {
  private readonly overlays = inject(Overlays);
  private readonly people = inject(People);
  private latest?: { dialog: OverlayHandle<User[]>; threadInfo?: Conversation | null };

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

  /** People who are not in the group yet. */
  async pickNewMembers(threadInfo: Conversation): Promise<User[] | undefined> {
    return (await this.openAddParticipantsModal('Add participants', { threadInfo })).data;
  }

  /** The people of a group that is yet to be made; there may be none. Given up, it ends without data, by "Cancel" with the role "cancel". */
  pickFirstMembers(selectedMembers: WritableSignal<readonly User[]>): Promise<Dismissal<User[]>> {
    return this.openAddParticipantsModal('Add group participants', { selectedMembers });
  }

  /** Closes the dialog that is open about this group, if any. */
  closeFor(group: Conversation): void {
    if (this.latest?.threadInfo === group) void this.latest.dialog.dismiss();
  }

  private async openAddParticipantsModal(heading: string, inputs: Inputs): Promise<Dismissal<User[]>> {
    return this.present(AddParticipantsModalComponent, ADD_PARTICIPANTS_ID, heading, { ...inputs, heading });
  }

  private async open(mode: ParticipantListMode, request: PeopleToPick): Promise<User[] | undefined> {
    const { members: given, threadInfo } = request;
    const members = typeof given === 'function' ? given : () => given ?? (threadInfo ? this.people.membersOf(threadInfo) : []);
    const inputs = { ...request, mode, members };
    return (await this.present(ParticipantListModalComponent, PARTICIPANT_LIST_ID, 'Search Participants', inputs)).data;
  }

  private async present(component: Type<unknown>, id: string, ariaLabel: string, inputs: Inputs): Promise<Dismissal<User[]>> {
    if (this.overlays.isModalOpen(id)) return {};
    const dialog = this.overlays.open<User[]>(component, { id, ariaLabel, isForm: id === ADD_PARTICIPANTS_ID, inputs });
    this.latest = { dialog, threadInfo: inputs.threadInfo };
    const end = await dialog.didDismiss;
    this.latest = undefined;
    return end;
  }
}
