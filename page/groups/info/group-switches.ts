import { ChangeDetectionStrategy, Component, computed, inject, input, signal } from '@angular/core';
import { AccountDialogs } from '@account/dialogs/account-dialogs.service';
import type { Conversation } from '@core/conversations/conversation';
import { RESTRICTED_PRESET } from '@core/records';
import { GroupSettings } from './group-settings';

/** The two settings of a group. A switch moves only when the back end has agreed. */
@Component({
  selector: 'app-group-switches',
  changeDetection: ChangeDetectionStrategy.OnPush,
  styleUrl: './info.css',
  styles: `
    :host {
      display: block;
    }
    .vm-info--line {
      min-height: 24px;
    }
    .note {
      margin-top: var(--vm-2);
    }
    [role='status'] {
      display: flex;
      align-items: center;
      gap: var(--vm-4);
    }
  `,
  template: `
    @for (setting of switches(); track setting.label) {
      <div class="vm-info">
        <div class="vm-info--line">
          {{ setting.label }}
          <button
            class="vm-switch"
            role="switch"
            [class.is-on]="setting.isOn"
            [attr.aria-label]="setting.label"
            [attr.aria-checked]="setting.isOn"
            (click)="progress() || setting.toggle()"
          ></button>
        </div>
        @if ($last) {
          <div class="note">
            By changing this status, all existing view counts will be removed. This can't be undone.<br />
            Changing this setting may impact on your performance.
          </div>
        }
        @if (progress()?.index === $index) {
          <div class="note" role="status"><i class="vm-spin"></i>{{ progress()?.text }}</div>
        }
      </div>
    }
  `,
})
export class GroupSwitches {
  readonly group = input.required<Conversation>();

  private readonly settings = inject(GroupSettings);
  private readonly dialogs = inject(AccountDialogs);

  private readonly isRestricted = computed(() => this.group().access_preset === RESTRICTED_PRESET);
  private readonly isOptimized = computed(() => this.group().ackEnabled === false);

  /** Which switch is waiting for its answer. */
  protected readonly progress = signal<{ index: number; text: string } | undefined>(undefined);
  protected readonly switches = computed(() => [
    { label: 'Allow Threads Only', isOn: this.isRestricted(), toggle: () => this.toggleRestriction() },
    { label: 'Optimized View Counts', isOn: this.isOptimized(), toggle: () => this.toggleACKEnabled() },
  ]);

  private async toggleRestriction(): Promise<void> {
    const [turn, preset, writers] = this.isRestricted()
      ? ['on', '', 'all participants']
      : ['off', RESTRICTED_PRESET, 'only owner/admins'];
    this.progress.set({ index: 0, text: `Turning ${turn} message posting` });
    await this.settings.change(this.group(), 'access_preset', preset, `You allowed ${writers} to send messages to this group`);
    this.progress.set(undefined);
  }

  private async toggleACKEnabled(): Promise<void> {
    const ackEnabled = this.isOptimized();
    if (!(await this.dialogs.confirm('Are you sure you want to continue?', { id: 'message-info-enable-confirmation' }))) return;
    const counts = `${ackEnabled ? 'live' : 'optimized'} view counts`;
    this.progress.set({ index: 1, text: `Enabling ${counts}` });
    await this.settings.change(this.group(), 'ack_enabled', ackEnabled, `Enabled ${counts}`);
    this.progress.set(undefined);
  }
}
