import { Injectable } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { interval, map } from 'rxjs';

const localDate = () => new Date().toDateString();

/** Labels such as "Yesterday" read `date`, and are made anew after midnight. */
@Injectable({ providedIn: 'root' })
export class Today {
  /** Looks at the clock every minute, since a timer set for midnight would oversleep with the computer. */
  readonly date = toSignal(interval(60_000).pipe(map(localDate)), { initialValue: localDate() });
}
