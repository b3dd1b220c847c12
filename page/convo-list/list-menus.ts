import { inject, Injectable } from '@angular/core';
import { UserState } from '@core/state/user-state';
import {
  chatbubblesOutline,
  colorPaletteOutline,
  downloadOutline,
  exitOutline,
  gridOutline,
  informationCircleOutline,
  logOutOutline,
  peopleOutline,
  personOutline,
  planetOutline,
  settingsOutline,
  swapVerticalOutline,
} from 'ionicons/icons';
import { Subject } from 'rxjs';
import { AuthService } from '@account/auth/auth.service';
import { AccountDialogs } from '@account/dialogs/account-dialogs.service';
import { TeamService } from '@account/directory/team.service';
import { LogoutService } from '@account/sync/logout.service';
import { ChatLayout, ChatThreadInfoList } from '@core/columns';
import { environment } from '@core/environment';
import { LoggerService } from '@core/logging/logger.service';
import type { TeamRecord } from '@core/records';
import { ShellBridge } from '@core/shell/shell-bridge';
import { GroupCreation } from '@groups';
import { openDownloadModal } from '@media';
import { KeyboardOwner } from '@ui/keyboard';
import { type Anchor, type MenuItem, Menus, Overlays, Toasts } from '@ui/overlays';
import { ConvoListState } from './convo-list-state';
import { ListSections } from './rows/list-sections';
import { ThemeSettingsModalComponent } from './views/theme-settings-modal.component';

/** Asks the page to lay one of its own views over the sidebar. */
export interface FirstColumnEvent {
  view: 'userProfile' | 'appInfo';
}

type Action = MenuItem<() => unknown>;

/** The sidebar's main menu and the menus of its teams. */
@Injectable()
export class ListMenus {
  private readonly keyboard = inject(KeyboardOwner);
  private readonly menus = inject(Menus);
  private readonly overlays = inject(Overlays);
  private readonly toasts = inject(Toasts);
  private readonly columns = inject(ChatThreadInfoList);
  private readonly layout = inject(ChatLayout);
  private readonly sections = inject(ListSections);
  private readonly groupCreation = inject(GroupCreation);
  private readonly state = inject(ConvoListState);
  private readonly shellBridge = inject(ShellBridge);
  private readonly authService = inject(AuthService);
  private readonly teamService = inject(TeamService);
  private readonly logoutService = inject(LogoutService);
  private readonly accountDialogs = inject(AccountDialogs);
  private readonly users = inject(UserState);
  private readonly loggerService = inject(LoggerService);

  readonly firstColumnEvent$ = new Subject<FirstColumnEvent>();

  onTabsMenuPopover(at: Anchor): Promise<void> {
    const sorting = this.sections.isSortedByTime() ? 'Sort by section' : 'Sort by time';
    return this.offer(at, [
      { label: 'Profile', icon: personOutline, value: () => this.firstColumnEvent$.next({ view: 'userProfile' }) },
      { label: 'New group', icon: peopleOutline, value: () => this.groupCreation.newGroupHandler() },
      { label: 'Downloads', icon: downloadOutline, value: () => openDownloadModal(this.overlays) },
      { label: sorting, icon: swapVerticalOutline, value: () => this.sections.toggleSorting() },
      {
        label: this.columns.getModeName(),
        icon: gridOutline,
        value: () => this.layout.choose(!this.columns.isActivateMultipleThread()),
      },
      {
        label: this.state.showThreadsInSections() ? 'Hide threads in sidebar' : 'Show threads in sidebar',
        icon: chatbubblesOutline,
        value: () => this.state.onShowThreadsInSectionsToggle(),
      },
      { label: 'Metaverse', icon: planetOutline, value: () => this.shellBridge.openInBrowser(environment.metaVerseBaseUrl) },
      { label: 'App info', icon: informationCircleOutline, value: () => this.firstColumnEvent$.next({ view: 'appInfo' }) },
      { label: 'Edit theme color', icon: colorPaletteOutline, value: () => this.openThemeSettingsModal() },
      { label: 'Logout', icon: logOutOutline, danger: true, startsGroup: true, value: () => this.logoutService.askAndLogOut() },
    ]);
  }

  openTeamActionPopover(at: Anchor, team: TeamRecord): Promise<void> {
    const me = this.users.getCurrentUserLinkId();
    const manage: Action = {
      label: 'Manage Team',
      icon: settingsOutline,
      value: () => this.goToTeamManagementPanel(team.teamId),
    };
    const create: Action = {
      label: 'Create Group',
      icon: peopleOutline,
      value: () => this.groupCreation.newGroupHandler(team.teamId),
    };
    const leave: Action = { label: 'Leave Team', icon: exitOutline, danger: true, value: () => this.leaveFromTeam(team) };
    return this.offer(at, team.createdBy === me || team.admins?.includes(me) ? [manage, create, leave] : [create, leave]);
  }

  /** Without a team the panel offers to create one. Its address holds a grant token and is never logged. */
  async goToTeamManagementPanel(teamId?: string): Promise<void> {
    try {
      const { grant_token: token } = await this.authService.getTeamsToken();
      const query = new URLSearchParams({ token, ...(teamId && { teamId }) });
      // Whoever writes on would do so in the browser.
      await this.keyboard.pause();
      if (token) this.shellBridge.openInBrowser(`${environment.teamsBaseUrl}/velm-adm/velmora-auth?${query}`);
    } catch (error) {
      this.loggerService.error('ListMenus: no grant for the team panel', error);
    }
  }

  private async offer(at: Anchor, actions: Action[]): Promise<void> {
    const chosen = await this.menus.choose(at, actions);
    await chosen?.();
  }

  private openThemeSettingsModal(): void {
    this.overlays.open(ThemeSettingsModalComponent, {
      id: 'theme-settings-modal',
      showBackdrop: false,
      ariaLabel: 'Theme appearance',
    });
  }

  /** The team and its conversations go when the back end's event arrives. */
  private async leaveFromTeam({ teamId }: TeamRecord): Promise<void> {
    const question = 'Leaving this team will remove you from all team groups and activities. Confirm?';
    if (!(await this.accountDialogs.confirm(question, { id: 'team-leave-confirmation', isDestructive: true }))) return;
    const answer = await this.teamService.leaveFromTeam(teamId).catch(() => undefined);
    this.toasts.presentToast(answer?.success ? 'You’ve left the team' : 'Failed to leave team', 2000);
  }
}
