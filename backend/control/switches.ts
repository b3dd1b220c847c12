import type { UpdateDescriptor } from '@core/records';

export type Service = 'rest' | 'broker' | 'channel' | 'storage';

export type PhoneFault =
  | 'silent'
  | 'pong-only'
  | 'late-pong'
  | 'clock-off'
  | 'old-version'
  | 'no-version'
  | 'not-found'
  | 'empty-last-page'
  | 'plain-items'
  | 'broken-item';

export type HostileAct = 'markup' | 'edit' | 'delete' | 'wipe' | 'foreign-sender' | 'foreign-group';

/** What each switch takes. `match` is a part of the path or topic, unless something else is said. */
export interface SwitchValues {
  /** 0 closes the connection without an answer. */
  status: number;
  /** Null is an empty body. */
  body: unknown;
  /** Milliseconds. With `times`, later requests overtake. */
  delay: number;
  /** Seconds. */
  'token-life': number;
  'refuse-refresh': true;
  /** At once, for the desktop whose user id is `match`, else for all. */
  'end-session': 'event' | 'push';
  'wrong-code': 'wrong' | 'expired' | 'too-many' | 'wait';
  update: 'newer' | 'mandatory' | 'phone-too-old' | Partial<UpdateDescriptor>;
  /** The sequence id to answer. */
  sequence: number;
  /** Standing connections are dropped too. */
  offline: Service | 'all';
  /** At once. */
  cut: 'broker' | 'channel';
  /** True begins to hold; the others end it and let go what was held, then the confirmations for those whom it kept waiting. */
  hold: true | 'in-order' | 'reversed' | 'doubled';
  /** Publications are passed on, but their sender never learns it. */
  'no-confirm': true;
  /** For the phone whose link id is `match`, else for all. */
  phone: PhoneFault;
  /** At once, for the person whose link id is `match`, else for Ben. */
  'peer-device': 'second' | 'anew' | 'no-pre-key' | 'no-bundle' | 'broken-bundle';
  counts: 'lower' | 'repeated';
  file:
    'forbidden' | 'forbidden-once' | 'error' | 'slow' | 'changed-byte' | 'broken-upload' | 'stalled-upload' | 'no-regeneration';
  'calls-stub': 1 | 113 | 'deaf';
  /** At once, against Ana. */
  hostile: HostileAct;
  /** At once, for Ana. `messages` are spread over the new conversations; `queued` ones are written by Ben. */
  many: { conversations?: number; messages?: number; members?: number; teams?: number; queued?: number };
}

export type SwitchName = keyof SwitchValues;

export interface SwitchScope {
  match?: string;
  /** How often it takes effect; without it, until it is reset. */
  times?: number;
}

export type Switch<Name extends SwitchName = SwitchName> = SwitchScope & { name: Name; value: SwitchValues[Name] };

/** The failures that a test has ordered. They strike signed-in desktops only, never the scripted phones and people. */
export class Switches {
  private standing: Switch[] = [];

  /** The newest switch that fits goes first. */
  set(order: Switch): void {
    if (order.times !== 0) this.standing.unshift({ ...order });
  }

  reset(name?: SwitchName): void {
    this.standing = name ? this.standing.filter((order) => order.name !== name) : [];
  }

  /** The value of the switch that fits the subject and the test, using up one of its times. */
  take<Name extends SwitchName>(
    name: Name,
    subject = '',
    test: (value: SwitchValues[Name]) => boolean = () => true,
  ): SwitchValues[Name] | undefined {
    const order = (this.standing as Switch<Name>[]).find(
      (candidate) => candidate.name === name && subject.includes(candidate.match ?? '') && test(candidate.value),
    );
    if (order?.times !== undefined && --order.times === 0) this.standing = this.standing.filter((other) => other !== order);
    return order?.value;
  }

  /** Whether the switch stands at that value, using up one of its times. */
  is<Name extends SwitchName>(name: Name, value: SwitchValues[Name], subject = ''): boolean {
    return this.take(name, subject, (standing) => standing === value) !== undefined;
  }

  isOffline(service: Service): boolean {
    return this.is('offline', service) || this.is('offline', 'all');
  }
}
