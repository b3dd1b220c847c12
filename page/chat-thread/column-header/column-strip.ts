import { closeShortcutLabel } from '@core/columns';
import { ChangeDetectionStrategy, Component, computed, inject } from '@angular/core';
import { ShellBridge } from '@core/shell/shell-bridge';
import { ColumnSwitches } from '@message-actions/conversation-menu';
import { type Switch, SwitchStrip } from '@ui/switch-strip';
import { closeOutline } from 'ionicons/icons';
import { ChatThreadState } from '../core';
import { ColumnPreferences, ThreadNavigation } from '../navigation';

/** The switches on the top edge of a conversation or a thread. */
@Component({
  selector: 'app-column-strip',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [SwitchStrip],
  template: '<app-switch-strip [switches]="switches()" />',
  styles: ':host { display: contents; }',
})
export class ColumnStrip {
  private readonly state = inject(ChatThreadState);
  private readonly preferences = inject(ColumnPreferences);
  private readonly navigation = inject(ThreadNavigation);
  private readonly columnSwitches = inject(ColumnSwitches);
  private readonly shortcut = closeShortcutLabel(inject(ShellBridge).isInShell);

  protected readonly switches = computed(() => {
    const [key, root] = [this.state.getColumnFocusId(), this.state.currentThreadRootMessage()];
    const own = root
      ? this.columnSwitches.ofThread(root, this.preferences.threadPinnedMuteInfo())
      : this.columnSwitches.ofConversation(this.state.currentSelectedConversation());
    if (!this.state.isAmongColumns()) return [...own, this.closeWindow()];

    const label = `Close ${root ? 'column' : 'conversation column'} (${this.shortcut})`;
    return [
      ...this.columnSwitches.ofLayout(key),
      ...own,
      this.columnSwitches.close(key, label, `Close Column (${this.shortcut})`),
    ];
  });

  private closeWindow(): Switch {
    const press = () => this.navigation.closeThread();
    // Beside a picture, Escape closes both.
    const key = this.state.threadShell() === 'modal' ? '' : ' (Esc)';
    return { name: 'close', icon: closeOutline, tooltip: `Close Thread${key}`, label: `Close thread${key}`, press };
  }
}
