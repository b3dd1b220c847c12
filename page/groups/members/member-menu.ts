import { DestroyRef, effect, inject, Injectable, Injector, untracked } from '@angular/core';
import { constructConversationFromUser } from '@core/conversations/conversation-records';
import { UserState } from '@core/state/user-state';
import { merge, Subject } from 'rxjs';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import type { User } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { Menus } from '@ui/overlays';
import type { PersonPress } from '../people/people-list';
import { GroupMembers } from './group-members';
import { type MemberOption, memberOptions } from './member-options';

/** The options of a member or a banned person. The view that lists them provides it, and the menu closes with that view. */
@Injectable()
export class MemberMenu {
  private readonly menus = inject(Menus);
  private readonly members = inject(GroupMembers);
  private readonly conversations = inject(ConversationListModel);
  private readonly dataShareService = inject(DataShareService);
  private readonly users = inject(UserState);
  private readonly injector = inject(Injector);
  private readonly destroyed$ = new Subject<void>();

  /** "Send Message" was chosen. */
  readonly leavingForChat$ = new Subject<void>();

  constructor() {
    inject(DestroyRef).onDestroy(() => this.destroyed$.next());
  }

  async onParticipantClick(group: Conversation, { person, at }: PersonPress, isBanned: boolean): Promise<void> {
    const [actor, target] = [this.users.getCurrentUserLinkId(), person.linkId];
    if (target === actor) return;
    const offered = memberOptions(group, actor, target, isBanned);
    const outdated$ = new Subject<void>();
    const watch = effect(
      () => {
        const isListed = (isBanned ? group.banned : group.membersLinkIds)?.includes(target);
        const allowed = memberOptions(group, actor, target, isBanned);
        const holds = !group.hasLeftGroup && isListed && offered.every((option) => allowed.includes(option));
        if (!holds) untracked(() => outdated$.next());
      },
      { injector: this.injector },
    );
    const option = await this.menus.choose(at, offered, { outdated$: merge(outdated$, this.destroyed$) });
    watch.destroy();

    const actions: Record<MemberOption, () => unknown> = {
      message: () => this.sendMessage(group, person),
      roleToMember: () => this.members.changeRole(group, target, 'member'),
      roleToAdmin: () => this.members.changeRole(group, target, 'admin'),
      roleToOwner: () => this.members.changeRole(group, target, 'owner'),
      remove: () => this.members.remove(group, target),
      ban: () => this.members.ban(group, target),
      unban: () => this.members.unban(group, target),
    };
    if (option) await actions[option]();
  }

  private sendMessage(group: Conversation, person: User): void {
    this.leavingForChat$.next();
    const conversation = this.conversations.getOrBegin(constructConversationFromUser(person));
    this.dataShareService.sendMessageRequested$.next({ conversation, currentConversationId: group.id });
  }
}
