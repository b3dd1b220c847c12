/**
 * Desktops of two accounts go on talking while they are killed, put to sleep and started, and while each service is cut off.
 * The steps follow from VELMORA_SEED; VELMORA_SOAK_MINUTES=… goes on for so long.
 */
import { chatPageOpen, seeded, startSignedIn } from '../../support/signed-in';
import { expectAgreement } from './agreement';
import { Dice, RUN_TIME_MS } from './dice';
import { CONVERSATIONS, Talk } from './talk';
import { Desktop, Phone, Visitor } from './writers';

const { ana, cleo } = seeded;
const SEED = Number(process.env['VELMORA_SEED'] ?? 1);
const MINUTES = Number(process.env['VELMORA_SOAK_MINUTES'] ?? 0);
const ABSENCES = ['kill', 'stop', 'sleep'] as const;
const SERVICES = ['rest', 'broker', 'channel', 'storage', 'all'] as const;
const STEPS_PER_ROUND = 4;

test('desktops of two accounts agree after every outage', { timeout: RUN_TIME_MS + MINUTES * 60_000 }, async () => {
  const end = Date.now() + MINUTES * 60_000;
  const { backend, desktop: first } = await startSignedIn({ backend: { manner: 'receives' } });
  const { control } = backend;
  const [{ desktop: second }, { desktop: cleos }] = await Promise.all([
    startSignedIn({ backend }),
    startSignedIn({ backend, person: cleo }),
  ]);
  const desktops = [
    new Desktop('first desktop', first),
    new Desktop('second desktop', second),
    new Desktop("Cleo's desktop", cleos, cleo),
  ];
  const phones = [new Phone("Ana's phone", ana, control), new Phone("Cleo's phone", cleo, control)];
  const dice = new Dice(SEED);
  const talk = new Talk(dice, [...desktops, ...phones], new Visitor(control));
  onTestFailed(() => void process.stdout.write(`VELMORA_SEED=${SEED}\n${talk.steps.join('\n')}\n`));

  async function talkWithout(absent: Desktop): Promise<void> {
    for (let step = 0; step < STEPS_PER_ROUND; step++) await talk.step(absent);
  }

  async function playRound(absence: (typeof ABSENCES)[number], service: (typeof SERVICES)[number]): Promise<void> {
    const victim = dice.pick(desktops);
    talk.steps.push(`${absence}, ${victim.name}; ${service} cut off`);
    await talk.write(victim, dice.pick(CONVERSATIONS), 'file');
    await victim.program[absence]();
    await talkWithout(victim);
    await control.switch('offline', service);
    await talkWithout(victim);
    if (absence === 'sleep') victim.program.wake();
    await control.reset();
    if (absence !== 'sleep') await chatPageOpen(await victim.program.start());
    await expectAgreement(talk.messages, phones, desktops);
    talk.settle();
  }

  let rounds = 0;
  do {
    const services = dice.shuffled(SERVICES);
    for (const absence of dice.shuffled(ABSENCES)) {
      await playRound(absence, services.pop()!);
      rounds++;
    }
  } while (Date.now() < end);
  process.stdout.write(`${rounds} outages, ${talk.messages.length} messages, VELMORA_SEED=${SEED}\n`);
});
