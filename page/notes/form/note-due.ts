import { ChangeDetectionStrategy, Component, computed, inject, input, output } from '@angular/core';
import { dueAtTime, dueDateOf, dueOnDay, NO_DUE, type NoteDue } from '@core/records';
import { Icon } from '@ui/icon';
import { Overlays } from '@ui/overlays';
import { calendarOutline, timeOutline } from 'ionicons/icons';
import { dueTextsOf } from '../card/note-look';
import { DayPicker, type TimeOfDay, TimePicker } from './due-pickers';
import { NoteChip } from './note-chip';
import { NoteRow } from './note-row';

/** When a task is due: on a day, or at a time of that day. */
@Component({
  selector: 'app-note-due',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon, NoteChip, NoteRow],
  template: `
    <app-note-row label="Due">
      <app-note-chip
        placeholder="Add date"
        [value]="texts().date"
        [canChange]="true"
        (pressed)="openDatePicker($event)"
        (removed)="clearDate()"
      >
        <app-icon class="vm-icon--xs" [icon]="icons.calendarOutline" />
      </app-note-chip>
      @if (date(); as date) {
        <app-note-chip
          placeholder="Add time"
          [value]="texts().time"
          [canChange]="true"
          (pressed)="openTimePicker($event, date)"
          (removed)="setDate(date)"
        >
          <app-icon class="vm-icon--xs" [icon]="icons.timeOutline" />
        </app-note-chip>
      }
    </app-note-row>
  `,
})
export class NoteDueRow {
  readonly due = input.required<NoteDue>();
  readonly changed = output<NoteDue>();

  private readonly overlays = inject(Overlays);

  protected readonly icons = { calendarOutline, timeOutline };
  protected readonly date = computed(() => dueDateOf(this.due()));
  protected readonly texts = computed(() => dueTextsOf(this.due()));

  protected async openDatePicker(at: Element): Promise<void> {
    const { data } = await this.overlays.open<Date>(DayPicker, { at, ariaLabel: 'Due date', inputs: { value: this.date() } })
      .didDismiss;
    if (data) this.setDate(data);
  }

  protected async openTimePicker(at: Element, day: Date): Promise<void> {
    const value = this.due().timestamp ? day : null;
    const { data } = await this.overlays.open<TimeOfDay>(TimePicker, { at, ariaLabel: 'Due time', inputs: { value } }).didDismiss;
    if (data) this.changed.emit(dueAtTime(day, data.hours, data.minutes));
  }

  protected setDate(day: Date): void {
    this.changed.emit(dueOnDay(day));
  }

  protected clearDate(): void {
    this.changed.emit(NO_DUE);
  }
}
