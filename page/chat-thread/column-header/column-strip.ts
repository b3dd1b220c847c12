import { ChangeDetectionStrategy, Component, computed, inject } from '@angular/core';
import { ShellBridge } from '@core/shell/shell-bridge';
import { ColumnSwitches } from '@message-actions/index';
import { SwitchStrip } from '@ui/switch-strip';
import { closeShortcutLabel } from '../close-shortcut';
import { ChatThreadState } from '../core';

/** The switches on a chat column's top edge. */
@Component({
  selector: 'app-column-strip',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [SwitchStrip],
  template: '<app-switch-strip [switches]="switches()" />',
  styles: ':host { display: contents; }',
})
export class ColumnStrip {
  private readonly state = inject(ChatThreadState);
  private readonly columnSwitches = inject(ColumnSwitches);
  private readonly shortcut = closeShortcutLabel(inject(ShellBridge).isInShell);

  protected readonly switches = computed(() => {
    const key = this.state.getColumnFocusId();
    return [
      ...this.columnSwitches.ofLayout(key),
      ...this.columnSwitches.ofConversation(this.state.currentSelectedConversation()),
      this.columnSwitches.close(key, `Close conversation column (${this.shortcut})`, `Close Column (${this.shortcut})`),
    ];
  });
}
