/**
 * Two desktops, their phone and a peer talk in three conversations while somebody joins and leaves, connections drop, programs
 * end and publications come twice or out of order. The steps follow from a seed; VELMORA_SEED=… plays others.
 */
import { holdings } from '../../support/database';
import { chatPageOpen, seeded, startSignedIn } from '../../support/signed-in';
import { storedRows } from '../observations';
import { expectAgreement, expectOnScreen, expectWholeHistory } from './agreement';
import { Dice, RUN_TIME_MS } from './dice';
import { CONVERSATIONS, Talk } from './talk';
import { Desktop, Phone, Visitor } from './writers';

const { ana, cleo, design, allHands } = seeded;
const SEED = Number(process.env['VELMORA_SEED'] ?? 1);
const TROUBLES = ['cut', 'offline', 'reversed', 'doubled', 'no-confirm', 'stop', 'kill'] as const;
const STEPS_PER_ROUND = 7;

test('whatever goes wrong on the way, in the end all hold the same conversations', { timeout: RUN_TIME_MS }, async () => {
  process.stdout.write(`Soak with VELMORA_SEED=${SEED}\n`);
  const { backend, desktop: first } = await startSignedIn({ backend: { manner: 'receives' } });
  const { desktop: second } = await startSignedIn({ backend });
  const { control } = backend;
  const desktops = [new Desktop('first desktop', first), new Desktop('second desktop', second)];
  const phones = [new Phone("Ana's phone", ana, control), new Phone("Cleo's phone", cleo, control)];
  const dice = new Dice(SEED);
  const talk = new Talk(dice, [...desktops, ...phones], new Visitor(control));
  onTestFailed(() => void process.stdout.write(`${talk.steps.join('\n')}\n`));

  async function agree(): Promise<void> {
    await expectAgreement(talk.messages, phones, desktops);
    talk.settle();
  }

  async function playRound(trouble: (typeof TROUBLES)[number], victim: Desktop): Promise<void> {
    talk.steps.push(`${trouble}, ${victim.name}`);
    const { userId } = (await control.desktops())[desktops.indexOf(victim)];
    const isHeld = trouble === 'reversed' || trouble === 'doubled';
    const isEnding = trouble === 'stop' || trouble === 'kill';

    if (trouble === 'offline') await control.switch('offline', 'broker');
    if (trouble === 'no-confirm') await control.switch('no-confirm', true);
    if (isHeld)
      for (const match of [userId, `${design}/events`, `${allHands}/ginbox`]) await control.switch('hold', true, { match });
    // Let go just before the end, which then comes in the middle of taking it in.
    if (isEnding) for (const match of [userId, `${design}/events`]) await control.switch('hold', true, { match });
    // Their events are held for all, their messages only for the victim.
    talk.isVisitorAtRest = isHeld || isEnding;
    for (let step = 0; step < STEPS_PER_ROUND; step++) {
      await talk.step();
      if (trouble === 'cut' && step % 3 === 0) await control.switch('cut', 'broker');
    }
    if (isHeld) await control.switch('hold', trouble);
    await control.reset();
    if (trouble === 'no-confirm') await control.switch('cut', 'broker');
    if (!isEnding) return;

    await victim.program[trouble]();
    for (let step = 0; step < STEPS_PER_ROUND / 2; step++) await talk.step(victim);
    await chatPageOpen(await victim.program.start());
  }

  // An orderly end writes out the sign-in, which a kill in its first seconds would take along.
  await Promise.all([first, second].map(async (program) => chatPageOpen(await program.restart())));
  for (const conversation of CONVERSATIONS) for (const phone of phones) await talk.write(phone, conversation);
  await agree();
  for (const trouble of dice.shuffled(TROUBLES)) {
    await playRound(trouble, dice.pick(desktops));
    await agree();
  }

  for (const conversation of [ana, ...CONVERSATIONS.slice(1)]) await control.read({ person: cleo, conversation });
  await Promise.all(desktops.map((desktop) => expectOnScreen(talk.messages, desktop)));
  await Promise.all(desktops.map((desktop) => expectWholeHistory(phones[0], desktop)));
  for (const { page } of [first, second]) {
    await expect.poll(() => storedRows(page, 'pendingTasks')).toEqual([]);
    expect((await holdings(page)).hasMissedMessages).toBeFalsy();
  }
});
