import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import { addOutline, chevronDownOutline, chevronForwardOutline, settingsOutline } from 'ionicons/icons';
import { Icon } from '@ui/icon';
import { Name } from '@ui/name';
import { ListMenus } from '../list-menus';
import { ListSections } from '../rows/list-sections';
import { type SectionLabelItem, TEAMS } from '../rows/sections';

@Component({
  selector: 'app-section-label',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon, Name],
  host: { '[attr.id]': 'item().team ? "team_header_" + item().team?.teamId : null' },
  styles: `
    :host {
      display: flex;
      align-items: end;
    }
    .vm-section {
      flex: 1;
      min-width: 0;
    }
  `,
  template: `
    @let label = item();
    <button
      class="vm-section"
      [class.is-unread]="label.hasUnread || label.team"
      [attr.aria-expanded]="!label.isCollapsed"
      (click)="sections.toggleState(label.section)"
    >
      <app-icon [icon]="label.isCollapsed ? icons.chevronForwardOutline : icons.chevronDownOutline" />
      <span class="vm-cut" dir="auto">{{ label.label }}</span>
      @if (label.count !== undefined) {
        <span class="vm-section__count">{{ label.count }}</span>
      }
    </button>
    @if (label.team; as team) {
      <button #settings class="vm-icon-button" appName="Team options" (click)="menus.openTeamActionPopover(settings, team)">
        <app-icon class="vm-icon--sm" [icon]="icons.settingsOutline" />
      </button>
    } @else if (label.section === teams) {
      <button class="vm-icon-button" appName="Create new team" (click)="menus.goToTeamManagementPanel()">
        <app-icon class="vm-icon--sm" [icon]="icons.addOutline" />
      </button>
    }
  `,
})
export class SectionLabel {
  readonly item = input.required<SectionLabelItem>();

  protected readonly sections = inject(ListSections);
  protected readonly menus = inject(ListMenus);
  protected readonly teams = TEAMS;
  protected readonly icons = { addOutline, chevronDownOutline, chevronForwardOutline, settingsOutline };
}
