import { connect, createServer, type Socket } from 'node:net';
import type { Page } from 'playwright-core';
import { contentOf } from '@core/records';
import { note } from '../../backend/device/drafts';
import type { Backend } from '../../backend/server';
import { Column } from '../support/column';
import { seeded, startSignedIn } from '../support/signed-in';

const { ben, cleo, design } = seeded;

/** One desktop's way to the relay. */
class Line {
  private readonly sockets = new Set<Socket>();
  private isCut = false;

  private constructor(readonly port: number) {}

  static async to(target: number): Promise<Line> {
    const server = createServer((socket) => {
      if (line.isCut) return void socket.destroy();
      const relay = connect(target, '127.0.0.1');
      for (const [end, other] of [
        [socket, relay],
        [relay, socket],
      ]) {
        line.sockets.add(end);
        end.on('error', () => undefined).on('close', () => other.destroy());
        end.pipe(other);
      }
    });
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    const address = server.address();
    const line = new Line(typeof address === 'object' ? address!.port : 0);
    onTestFinished(() => {
      line.cut();
      server.close();
    });
    return line;
  }

  cut(): void {
    this.isCut = true;
    for (const socket of this.sockets) socket.destroy();
    this.sockets.clear();
  }

  mend(): void {
    this.isCut = false;
  }
}

/** A task that is open on somebody's desktop. */
class OpenTask {
  private readonly hero;
  private readonly title;
  private readonly description;

  constructor(private readonly page: Page) {
    this.hero = page.locator('app-note-hero');
    this.title = this.hero.getByRole('textbox', { name: 'Title' });
    this.description = this.hero.getByRole('textbox', { name: 'Add description' });
  }

  async open(name: string): Promise<void> {
    const column = await Column.open(this.page, design);
    await column.root.getByRole('button', { name, exact: true }).click();
    await this.description.waitFor();
  }

  async close(): Promise<void> {
    await this.page.keyboard.press('Control+w');
    await this.hero.waitFor({ state: 'detached' });
  }

  async tick(): Promise<void> {
    await this.hero.getByRole('checkbox', { name: 'Done' }).click();
  }

  async rename(name: string): Promise<void> {
    await this.title.click();
    await this.page.keyboard.press('Control+a');
    await this.page.keyboard.type(name);
    await this.page.keyboard.press('Tab');
  }

  async addLine(line: string): Promise<void> {
    await this.description.click();
    await this.page.keyboard.press('Control+End');
    await this.page.keyboard.press('Enter');
    await this.page.keyboard.type(line);
    await this.page.keyboard.press('Escape');
  }

  async shown() {
    const paragraphs = await this.description.locator('p').allTextContents();
    const isDone = await this.hero.getByRole('checkbox', { name: 'Done' }).isChecked();
    return { title: await this.title.inputValue(), lines: paragraphs.filter(Boolean).sort(), isDone };
  }
}

async function startDesks(): Promise<{ backend: Backend; desks: OpenTask[]; line: Line }> {
  const { backend, page } = await startSignedIn({ backend: { manner: 'receives' } });
  const { mqtt } = backend.deployment;
  const line = await Line.to(mqtt.port);
  const deployment = { mqtt: { ...mqtt, port: line.port } };
  const { page: bensPage } = await startSignedIn({ backend, person: ben, program: { deployment } });
  return { backend, desks: [new OpenTask(page), new OpenTask(bensPage)], line };
}

it('keeps what two people do to a task while one of them is cut off', async () => {
  const { backend, desks, line } = await startDesks();
  const [ana, bens] = desks;
  const decided = 'Decided: we buy the old mill.';
  const begun = { title: 'Mill', lines: ['For four'], isDone: false };
  const cases: [string, (() => Promise<void>)[], typeof begun][] = [
    [
      'Ana writes, then Ben ticks',
      [() => ana.addLine(decided), () => bens.tick()],
      { ...begun, lines: [decided, 'For four'], isDone: true },
    ],
    [
      'Ben renames, then Ana ticks',
      [() => bens.rename('Old mill'), () => ana.tick()],
      { ...begun, title: 'Old mill', isDone: true },
    ],
    [
      'Ana ticks, then Ben renames',
      [() => ana.tick(), () => bens.rename('Old mill')],
      { ...begun, title: 'Old mill', isDone: true },
    ],
    ['both write', [() => bens.addLine('Boots'), () => ana.addLine('Maps')], { ...begun, lines: ['Boots', 'For four', 'Maps'] }],
  ];
  for (const [name, steps, expected] of cases) {
    const title = `Mill ${cases.findIndex(([each]) => each === name) + 1}`;
    const fields = note({ title, details: 'For four', noteType: 'Task' }, { linkId: cleo, fullName: 'Cleo Marsh' });
    const [task] = await backend.control.write({ from: cleo, to: design, text: '', fields });
    for (const desk of desks) await desk.open(title);

    line.cut();
    for (const step of steps) await step();
    line.mend();
    const wanted = { ...expected, title: expected.title === 'Mill' ? title : expected.title };
    for (const desk of desks) await expect.poll(() => desk.shown(), { message: name }).toEqual(wanted);
    const cleosCopy = async () =>
      contentOf(
        (await backend.control.history({ person: cleo, conversation: design })).find(
          ({ messageId }) => messageId === task.messageId,
        )!,
      );
    await expect.poll(cleosCopy, { message: name }).toMatchObject({ title: wanted.title, taskStatus: wanted.isDone ? 1 : 0 });
    for (const desk of desks) await desk.close();
  }
});
