import { EventType } from '@core/records';
import type { PhoneFault } from '../control/switches';
import type { Author } from '../device/drafts';
import { ScriptedDevice } from '../device/scripted-device';
import type { Stage } from '../device/stage';
import { Phone } from '../phone/phone';
import type { Table } from '../store';
import { type Company, type Manner, Person } from './person';

/** The little that the cast is told from behind the scenes. All else it learns as any client does. */
export interface Backstage {
  /** Takes the place of signing in. The user id is the link id for the phone. */
  signIn(linkId: string, userId: string): { author: Author; accessToken: string };
  isSignedIn(linkId: string): boolean;
  isAtScreen(linkId: string): boolean;
  isPhoneFaultOrdered(linkId: string, fault: PhoneFault): boolean;
}

export interface CastSettings {
  /** How the people treat a message; "answers" unless given. */
  manner?: Manner;
  /** Milliseconds of typing before an answer; 2000 unless given. */
  typingTime?: number;
}

const GREETINGS = [
  'Hi! I see you are on a new computer.',
  'Are we still on for Saturday?',
  'Write "help" to any of us to see what we can do.',
];

/** The scripted people. A person's devices are switched on when first needed, so that a crowd costs nothing. */
export class Cast implements Company {
  readonly typingTime: number;
  private readonly manner: Manner;
  private readonly people = new Map<string, Person>();
  private readonly waking = new Map<string, Promise<Person>>();
  /** The user ids of the scripted desktops of everybody who has ever been woken. */
  private readonly roll: Table<string[]>;

  constructor(
    private readonly stage: Stage,
    private readonly backstage: Backstage,
    { manner = 'answers', typingTime = 2000 }: CastSettings,
  ) {
    this.manner = manner;
    this.typingTime = typingTime;
    this.roll = stage.store.table('cast');
  }

  /** Wakes those people, and all who were awake in an earlier run, since messages may be waiting for them. */
  async start(linkIds: string[], exists: (linkId: string) => boolean): Promise<void> {
    const earlier = this.roll.entries().map(([linkId]) => linkId);
    await Promise.all([...linkIds, ...earlier].filter(exists).map((linkId) => this.person(linkId)));
  }

  /** Registered and connected. */
  person(linkId: string): Promise<Person> {
    if (!this.waking.has(linkId)) this.waking.set(linkId, this.wake(linkId));
    return this.waking.get(linkId)!;
  }

  async addDesktop(linkId: string, userId: string): Promise<void> {
    const person = await this.person(linkId);
    this.roll.set(linkId, [...this.roll.get(linkId)!, userId]);
    await person.addDesktop(this.deviceFor(linkId, userId));
  }

  /** Has one person write a few lines whenever the other has signed in on a desktop. */
  async greetNewDesktops(greeterId: string, linkId: string): Promise<void> {
    const { device } = await this.person(greeterId);
    device.on('event', ({ type, data: { user_id: userId = '' } }) => {
      const isNewDesktop =
        type === EventType.userUpdate && userId !== linkId && device.addressBook.knownDevicesOf(linkId).includes(userId);
      if (isNewDesktop && !this.isAtScreen(greeterId))
        void this.stage.play(
          device.send(
            linkId,
            GREETINGS.map((msg) => ({ msg })),
          ),
        );
    });
  }

  isSignedIn(linkId: string): boolean {
    return this.backstage.isSignedIn(linkId);
  }

  isAtScreen(linkId: string): boolean {
    return this.backstage.isAtScreen(linkId);
  }

  /** The one of the highest rank, who can do most of what the words ask. */
  speakerIn(groupId: string, asker: Person): string | undefined {
    const { owner = '', admins = [], members = [] } = asker.device.addressBook.knownGroup(groupId) ?? {};
    return [owner, ...admins, ...members].find((id) => this.people.get(id)?.device.isOnline && !this.isAtScreen(id));
  }

  async stop(): Promise<void> {
    this.stage.end();
    await Promise.allSettled(this.waking.values());
    await Promise.all([...this.people.values()].map((person) => person.goOffline()));
  }

  private async wake(linkId: string): Promise<Person> {
    const phone = new Phone(this.deviceFor(linkId, linkId), this.stage, (fault) =>
      this.backstage.isPhoneFaultOrdered(linkId, fault),
    );
    const person = new Person(phone, this.stage, this, this.manner);
    const desktopIds = this.roll.get(linkId) ?? this.roll.set(linkId, []);
    this.people.set(linkId, person);
    await person.start();
    await Promise.all(desktopIds.map((userId) => person.addDesktop(this.deviceFor(linkId, userId))));
    return person;
  }

  private deviceFor(linkId: string, userId: string): ScriptedDevice {
    const { author, accessToken } = this.backstage.signIn(linkId, userId);
    return new ScriptedDevice(author, accessToken, this.stage);
  }
}
