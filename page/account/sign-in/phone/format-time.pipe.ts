import { Pipe, type PipeTransform } from '@angular/core';

/** Seconds as "mm:ss". */
@Pipe({ name: 'formatTime' })
export class FormatTimePipe implements PipeTransform {
  transform(seconds: number): string {
    return [Math.floor(seconds / 60), seconds % 60].map((part) => String(part).padStart(2, '0').slice(-2)).join(':');
  }
}
