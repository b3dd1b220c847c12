import { ChangeDetectionStrategy, Component, computed, input } from '@angular/core';
import { noteIconOf } from '@core/messages/message-kinds';
import type { NoteContentJson } from '@core/records';
import { Icon } from '@ui/icon';
import { NAMED_ICONS } from '@ui/named-icons';

/** The tile that tells a note from a task, and a due task from a done one. Put it on a button to toggle with it. */
@Component({
  selector: 'app-note-kind, button[appNoteKind]',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon],
  host: {
    class: 'vm-card__kind',
    '[class.vm-card__kind--task]': 'isTask()',
    '[class.is-done]': 'isTask() && note().taskStatus',
  },
  template: '<app-icon [icon]="icon()" />',
})
export class NoteKind {
  readonly note = input.required<NoteContentJson>();

  protected readonly isTask = computed(() => this.note().noteType === 'Task');
  protected readonly icon = computed(() => NAMED_ICONS[noteIconOf(this.note())]);
}
