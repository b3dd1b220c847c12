import {
  dueOnDay,
  MessageContentType,
  newNoteContent,
  type NoteContentJson,
  noteContentOf,
  NoteTypeEnum,
  type RelayJson,
  toggledStatus,
  withNoteChange,
} from '@core/records';
import { BehaviorSubject, filter, firstValueFrom } from 'rxjs';
import { TestDesktop } from '../incoming/testing/test-desktop';
import { OutgoingMessages } from '../outgoing/outgoing-messages';
import { PendingTaskReplay } from '../outgoing/pending-task-replay';

const WAIT = { timeout: 45_000, interval: 10 };

/** A desktop and its place at the relay, which keeps what comes for it while it is cut off. */
class Member {
  private readonly kept: RelayJson[] = [];
  private runs = 0;
  private isTakingIn = false;
  private lastTaking = Promise.resolve();
  private readonly isOnline$ = new BehaviorSubject(true);

  private constructor(private readonly desktop: TestDesktop) {}

  static async join(team: Map<string, Member>, userId: string): Promise<Member> {
    const desktop = await TestDesktop.start(userId);
    const member = new Member(desktop);
    desktop.connector.publishToPersistentClient = async (topic, payload, withdrawn) => {
      const { runs } = member;
      await firstValueFrom(member.isOnline$.pipe(filter(Boolean)));
      if (withdrawn?.aborted || runs !== member.runs) return false;
      team.get(topic.split('/')[0])?.receive(JSON.parse(JSON.stringify(payload)) as RelayJson);
      return true;
    };
    desktop.idle = () => member.lastTaking;
    team.set(userId, member);
    return member;
  }

  receive(record: RelayJson): void {
    this.kept.push(record);
    this.takeIn();
  }

  async edit(messageId: string, changeOf: (content: NoteContentJson) => Partial<NoteContentJson>): Promise<void> {
    await this.desktop.get(OutgoingMessages).editNote(this.desktop.conversation('design')!, messageId, changeOf);
  }

  cutOff(): void {
    this.isOnline$.next(false);
  }

  async restart(): Promise<void> {
    this.runs++;
    this.isTakingIn = false;
    await this.desktop.restart();
  }

  connect(): void {
    this.isOnline$.next(true);
    this.takeIn();
    void this.desktop.get(PendingTaskReplay).executePendingTask();
  }

  async content(messageId: string): Promise<NoteContentJson> {
    return noteContentOf((await this.desktop.db.messageTable.getStoredById(messageId))!);
  }

  async isAtRest(): Promise<boolean> {
    return this.kept.length === 0 && (await this.desktop.db.pendingTaskTable.getAllPendingTask()).length === 0;
  }

  /** What the program was taking in when it ended comes again. */
  private takeIn(): void {
    if (!this.isTakingIn) this.lastTaking = this.takeInAll();
  }

  private async takeInAll(): Promise<void> {
    this.isTakingIn = true;
    const run = this.runs;
    while (this.isOnline$.value && this.kept.length > 0) {
      await this.desktop.receive(this.kept[0]);
      if (run !== this.runs) return;
      this.kept.shift();
    }
    this.isTakingIn = false;
  }
}

it.each([1, 2, 3])(
  'nothing is lost of what a team changes in its tasks, online and cut off (%i)',
  { timeout: 300_000 },
  async (seed) => {
    let random = seed * 7919;
    const chance = () => (random = (random * 48_271) % 2_147_483_647) / 2_147_483_647;
    const pick = <Choice>(choices: readonly Choice[]) => choices[Math.floor(chance() * choices.length)];

    const team = new Map<string, Member>();
    for (const userId of ['ana-desk', 'ana-laptop', 'ben-desk', 'cleo']) await Member.join(team, userId);
    const members = [...team.values()];
    const [desk, laptop, ben, cleo] = members;
    const atRest = (some = members) =>
      vi.waitFor(async () => expect(await Promise.all(some.map((member) => member.isAtRest()))).not.toContain(false), WAIT);

    const tasks = ['boat', 'tent'].map((messageId) => ({
      messageId,
      expected: {},
      words: [] as string[],
    }));
    const begun = { ...newNoteContent('ben'), noteType: NoteTypeEnum.TASK, details: 'First\n\nLast' };
    for (const { messageId } of tasks) {
      const times = { sequenceId: 2, createAt: 1000, modifyAt: 1000, msg: '' };
      const origin = { from: 'ben-laptop', fromLinkId: 'ben', groupId: 'design', conversationRefId: '' };
      for (const member of members)
        member.receive({ messageId, ...origin, ...times, contentType: MessageContentType.note, contentJson: begun });
    }
    await atRest();

    let count = 0;
    /** One person alone changes each of these; lines and labels are everybody's. */
    const owned: [() => Member, (content: NoteContentJson) => Partial<NoteContentJson>][] = [
      [() => ben, () => ({ title: `Title ${count}` })],
      [() => cleo, toggledStatus],
      [() => desk, () => dueOnDay(new Date(2026, 0, 1 + count))],
    ];
    const change = async () => {
      const { messageId, expected, words } = pick(tasks);
      const word = `Word ${++count}`;
      const kind = chance();
      if (kind < 0.5) {
        const [owner, changeOf] = pick(owned);
        await owner().edit(messageId, (content) => Object.assign(expected, changeOf(content)) && changeOf(content));
        return;
      }
      words.push(word);
      const isLabel = kind < 0.75;
      await pick([desk, laptop, ben, cleo]).edit(messageId, ({ labels, details }) =>
        isLabel
          ? { labels: [...labels, word] }
          : { details: details.replace(pick(['First', '\nLast']), (line) => `${line}\n${word}`) },
      );
    };

    for (let round = 0; round < 4; round++) {
      const absent = members.filter(() => chance() < 0.6);
      for (const member of absent) member.cutOff();
      for (let step = 0; step < 10; step++) {
        await change();
        await atRest(members.filter((member) => !absent.includes(member)));
        if (absent.length > 0 && chance() < 0.1) await pick(absent).restart();
      }
      for (const member of absent) member.connect();
      await atRest();

      for (const { messageId, expected, words } of tasks) {
        const [content, ...others] = await Promise.all(members.map((member) => member.content(messageId)));
        expect(others).toEqual(others.map(() => content));
        expect(withNoteChange(content, expected)).toEqual(content);
        const lines = [...content.labels, ...content.details.split('\n')];
        expect(words.filter((word) => !lines.includes(word))).toEqual([]);
      }
    }
  },
);
