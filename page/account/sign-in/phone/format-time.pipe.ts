import { Pipe, type PipeTransform } from '@angular/core';
import { getDurationFromSeconds } from '@core/utils/dates';

/** Seconds as "mm:ss". */
@Pipe({ name: 'formatTime' })
export class FormatTimePipe implements PipeTransform {
  transform(seconds: number): string {
    return getDurationFromSeconds(seconds);
  }
}
