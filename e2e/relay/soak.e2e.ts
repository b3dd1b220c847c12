/**
 * Two desktops, their phone and a peer talk while connections drop, programs end and publications come twice or out of order.
 * The steps follow from a seed: VELMORA_SEED=… runs those of a failure again.
 */
import { randomInt } from 'node:crypto';
import { quoteOf, QuoteType, type ReactionRecord, type RelayJson } from '@core/records';
import type { Backend } from '../../backend/server';
import { Column } from '../support/column';
import { send } from '../support/composer';
import type { Program } from '../support/program';
import { chatPageOpen, seeded, startSignedIn } from '../support/signed-in';
import { storedRows } from './observations';

const { ana, cleo } = seeded;
const TROUBLES = ['cut', 'offline', 'reversed', 'doubled', 'no-confirm', 'stop', 'kill'] as const;
const STEPS_PER_ROUND = 5;

type Trouble = (typeof TROUBLES)[number];

/** What a device holds of the conversation. */
interface Holding {
  messages: string[];
  reactions: string[];
}

class Soak {
  /** Written by scripted devices and not deleted, so that they can be changed. */
  private changeable: RelayJson[] = [];
  private readonly texts = new Map<string, string>();
  private readonly reactions = new Set<string>();
  private count = 0;

  constructor(
    private state: number,
    private readonly backend: Backend,
    private readonly desktops: Program[],
  ) {}

  /** One round of talk under each kind of trouble. */
  async play(): Promise<void> {
    const left = new Set(TROUBLES);
    while (left.size > 0) {
      const trouble = this.pick([...left]);
      left.delete(trouble);
      await this.playRound(trouble);
    }
  }

  private async playRound(trouble: Trouble): Promise<void> {
    const { control } = this.backend;
    const desktop = this.pick(this.desktops);
    const { userId } = (await control.desktops())[this.desktops.indexOf(desktop)];

    if (trouble === 'offline') await control.switch('offline', 'broker');
    if (trouble === 'no-confirm') await control.switch('no-confirm', true);
    if (trouble === 'reversed' || trouble === 'doubled') await control.switch('hold', true, { match: `${userId}/inbox` });
    for (let step = 0; step < STEPS_PER_ROUND; step++) {
      await this.talk();
      if (trouble === 'cut' && step % 3 === 0) await control.switch('cut', 'broker');
    }
    if (trouble === 'reversed' || trouble === 'doubled') await control.switch('hold', trouble);
    await control.reset();
    if (trouble === 'no-confirm') await control.switch('cut', 'broker');
    if (trouble === 'reversed') await this.expectAgreement();
    if (trouble !== 'stop' && trouble !== 'kill') return;

    await desktop[trouble]();
    await this.writeOnScriptedDevice({});
    await this.open(desktop);
  }

  async open(desktop: Program): Promise<void> {
    await chatPageOpen(await desktop.start());
    await Column.open(desktop.page, cleo);
  }

  /** Every device holds all that was written, each once and in the same order. */
  async expectAgreement(): Promise<void> {
    const onPhone = async (person: string, conversation: string) =>
      textsOf(await this.backend.control.history({ person, conversation }));
    const written = [...this.texts.values()].sort();
    await expect.poll(async () => (await onPhone(ana, cleo)).sort()).toEqual(written);
    const messages = await onPhone(ana, cleo);
    await expect.poll(() => onPhone(cleo, ana)).toEqual(messages);
    for (const desktop of this.desktops) {
      await expect.poll(() => holdingOf(desktop)).toEqual({ messages, reactions: [...this.reactions].sort() });
    }
  }

  private async talk(): Promise<void> {
    const kind = this.pick([
      'desktop',
      'desktop',
      'desktop',
      'text',
      'text',
      'file',
      'thread',
      'edit',
      'delete',
      'react',
    ] as const);
    if (kind === 'desktop') return this.writeOnDesktop(this.pick(this.desktops));
    if (kind === 'file') return this.writeOnScriptedDevice({ attach: 'file' });
    if (kind === 'text' || this.changeable.length === 0) return this.writeOnScriptedDevice({});

    const { control } = this.backend;
    const target = this.pick(this.changeable);
    const order = { person: target.fromLinkId!, messageId: target.messageId };
    if (kind === 'edit')
      return void this.texts.set(order.messageId, (await control.edit({ ...order, text: this.nextText() })).msg);

    // A message with a reply or a reaction stays from here on.
    this.changeable = this.changeable.filter((message) => message !== target);
    if (kind === 'thread') return this.writeOnScriptedDevice({ threadId: order.messageId }, order.person);
    if (kind === 'react') {
      await control.react({ ...order, emoji: '👍' });
      this.reactions.add(order.messageId);
    } else {
      await control.delete(order);
      this.texts.delete(order.messageId);
    }
  }

  private async writeOnDesktop({ page }: Program): Promise<void> {
    const text = this.nextText();
    await send(page, text);
    await new Column(page, cleo).row(text).waitFor();
    this.texts.set(text, text);
  }

  private async writeOnScriptedDevice(options: { attach?: 'file'; threadId?: string }, from: string = this.pick([ana, cleo])) {
    const [message] = await this.backend.control.write({
      from,
      to: from === ana ? cleo : ana,
      text: this.nextText(),
      ...options,
    });
    this.texts.set(message.messageId, message.msg);
    if (!options.attach && !options.threadId) this.changeable.push(message);
  }

  private nextText(): string {
    return `Soak ${++this.count}`;
  }

  private pick<Choice>(choices: readonly Choice[]): Choice {
    this.state = (Math.imul(this.state, 1_664_525) + 1_013_904_223) >>> 0;
    return choices[Math.floor((this.state / 2 ** 32) * choices.length)];
  }
}

async function holdingOf({ page }: Program): Promise<Holding> {
  const reactions = await storedRows<ReactionRecord>(page, 'reactions');
  return {
    messages: textsOf(await storedRows<RelayJson>(page, 'messages', 'orderId')),
    reactions: reactions.flatMap(({ type, sourceMsgId }) => (type === QuoteType.replied ? sourceMsgId : [])).sort(),
  };
}

function textsOf(messages: RelayJson[]): string[] {
  return messages
    .filter((message) => message.msg.startsWith('Soak') && quoteOf(message).quoteType !== QuoteType.deleted)
    .map(({ msg }) => msg);
}

test('whatever goes wrong on the way, in the end all hold the same conversation', { timeout: 240_000 }, async () => {
  const seed = Number(process.env['VELMORA_SEED'] ?? randomInt(2 ** 32));
  process.stdout.write(`Soak with VELMORA_SEED=${seed}\n`);
  const { backend, desktop } = await startSignedIn({ backend: { manner: 'receives' } });
  const desktops = [desktop, (await startSignedIn({ backend })).desktop];
  const soak = new Soak(seed, backend, desktops);
  // An orderly end writes out the sign-in, which a kill in its first seconds would take along.
  await Promise.all(desktops.map((each) => each.stop().then(() => soak.open(each))));

  await soak.play();
  await soak.expectAgreement();
  for (const { page } of desktops) {
    await expect.poll(() => storedRows(page, 'pendingTasks')).toEqual([]);
    expect(await page.evaluate(() => localStorage.getItem('unprocessed_messages'))).toBeNull();
  }
});
