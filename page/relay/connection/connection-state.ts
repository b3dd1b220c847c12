import { Injectable } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { BehaviorSubject, fromEvent, merge, Subject } from 'rxjs';

/** Which connections stand. They begin as standing, so that nothing is reported as lost before it was tried. */
@Injectable({ providedIn: 'root' })
export class ConnectionState {
  /** Whether the computer is online. Remembers its value. */
  readonly connectionStatus = new BehaviorSubject(navigator.onLine);
  /** Every change of the connection to the relay. */
  readonly mqttConnectionStatus$ = new Subject<boolean>();
  /** When the relay last said anything. A line that dies while the computer sleeps is reported as lost only after that. */
  relayHeardAt = Date.now();
  readonly mqttConnected = toSignal(this.mqttConnectionStatus$, { initialValue: true });
  /** The relay is there, and refuses this device: false at first, true when it has kept to that for minutes. */
  readonly relayRefusal$ = new Subject<boolean>();
  /** Every change of the acknowledgement channel. */
  readonly websocketConnectionStatus$ = new Subject<boolean>();
  readonly websocketConnected = toSignal(this.websocketConnectionStatus$, { initialValue: true });

  constructor() {
    merge(fromEvent(window, 'online'), fromEvent(window, 'offline'))
      .pipe(takeUntilDestroyed())
      .subscribe(() => this.connectionStatus.next(navigator.onLine));
  }
}
