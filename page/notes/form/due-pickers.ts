import {
  afterNextRender,
  ChangeDetectionStrategy,
  Component,
  computed,
  type ElementRef,
  inject,
  input,
  viewChild,
} from '@angular/core';
import { provideNativeDateAdapter } from '@angular/material/core';
import { MatCalendar } from '@angular/material/datepicker';
import { getClockTime } from '@core/utils/dates';
import { OverlayHandle } from '@ui/overlays';

export interface TimeOfDay {
  hours: number;
  minutes: number;
}

const STEP_MINUTES = 30;
const USUAL_TIME: TimeOfDay = { hours: 9, minutes: 0 };

/** A popover that closes with the day that is picked. */
@Component({
  selector: 'app-day-picker',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [MatCalendar],
  providers: [provideNativeDateAdapter()],
  host: { class: 'vm-popover' },
  styles: ':host { width: 296px; height: 354px; padding: var(--vm-2); }',
  template: '<mat-calendar [selected]="value()" [startAt]="value()" (selectedChange)="overlay.dismiss($event ?? undefined)" />',
})
export class DayPicker {
  readonly value = input<Date | null>(null);

  protected readonly overlay = inject<OverlayHandle<Date>>(OverlayHandle);
  private readonly calendar = viewChild.required(MatCalendar);

  constructor() {
    afterNextRender(() => this.calendar().focusActiveCell());
  }
}

/** A popover that closes with a time of day: one of every half hour, or any that is typed. */
@Component({
  selector: 'app-time-picker',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { class: 'vm-menu' },
  styles: `
    form {
      display: flex;
      align-items: center;
      gap: var(--vm-3);
      margin-bottom: var(--vm-3);
    }
    .vm-field input {
      min-height: 36px;
      padding-block: 0;
    }
    input::-webkit-calendar-picker-indicator {
      display: none;
    }
    .vm-scroll {
      position: relative;
      max-height: 216px;
    }
  `,
  template: `
    <form class="vm-field" (submit)="$event.preventDefault(); pickTyped(field.value)">
      <input #field type="time" required aria-label="Time" [value]="fieldValue()" />
      <button class="vm-button vm-button--primary">Set</button>
    </form>
    <div #list class="vm-scroll" tabindex="-1">
      @for (time of times; track time) {
        <button type="button" class="vm-menu__item" tabindex="-1" (click)="overlay.dismiss(time)">{{ time.label }}</button>
      }
    </div>
  `,
})
export class TimePicker {
  readonly value = input<Date | null>(null);

  protected readonly overlay = inject<OverlayHandle<TimeOfDay>>(OverlayHandle);
  private readonly list = viewChild.required<ElementRef<HTMLElement>>('list');

  protected readonly times = Array.from({ length: (24 * 60) / STEP_MINUTES }, (_, step) => {
    const time = new Date(2000, 0, 1, 0, step * STEP_MINUTES);
    return { ...timeOfDay(time), label: getClockTime(time.getTime()) };
  });
  private readonly start = computed(() => {
    const value = this.value();
    return value ? timeOfDay(value) : USUAL_TIME;
  });
  protected readonly fieldValue = computed(() =>
    [this.start().hours, this.start().minutes].map((part) => `${part}`.padStart(2, '0')).join(':'),
  );

  constructor() {
    afterNextRender(() => {
      const list = this.list().nativeElement;
      list.scrollTop = (list.scrollHeight * this.start().hours) / 24;
    });
  }

  protected pickTyped(text: string): void {
    const [hours, minutes] = text.split(':').map(Number);
    void this.overlay.dismiss({ hours, minutes });
  }
}

function timeOfDay(date: Date): TimeOfDay {
  return { hours: date.getHours(), minutes: date.getMinutes() };
}
