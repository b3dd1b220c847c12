/*
 * Has two people change the same task on two desktops, apart or at the same moment, and checks
 * that the work of both survives. The second desktop reaches the relay through a `Line`, a local
 * proxy that can be cut and mended; `OpenTask` works the open task by mouse and keys and reads it
 * back. Each test starts its own pair with `startDesks`. For each case a third person writes a new
 * task, both open it and change it, and the result is polled until it is as expected. The task is
 * then closed, since the next case uses the same desktops.
 */
import { connect, createServer, type Socket } from 'node:net';
import type { Page } from 'playwright-core';
import { contentOf, type RelayJson } from '@core/records';
import { note } from '../../backend/device/drafts';
import type { Backend } from '../../backend/server';
import { Column } from '../support/column';
import { storedRow } from '../support/database';
import { seeded, startSignedIn } from '../support/signed-in';

const { ben, cleo, design } = seeded;

/** One desktop's way to the relay. */
class Line {
  /**
   * Holds both ends of each connection, the desktop's and the relay's, so that `cut` reaches them
   * all.
   */
  private readonly sockets = new Set<Socket>();
  private isCut = false;

  private constructor(readonly port: number) {}

  static async to(target: number): Promise<Line> {
    // The handler uses `line`, which is declared further down. That works because nobody learns
    // the port before `to` returns, so no desktop connects earlier.
    const server = createServer((socket) => {
      // While the line is cut, each attempt to connect again is ended at once.
      if (line.isCut) return void socket.destroy();
      const relay = connect(target, '127.0.0.1');
      // Runs once for each direction, so that bytes pass both ways and the end of either side ends
      // the other.
      for (const [end, other] of [
        [socket, relay],
        [relay, socket],
      ]) {
        line.sockets.add(end);
        // In Node an 'error' that nobody listens for is thrown and would end the test run. Nothing
        // more is needed here, as 'close' follows and takes the other end down.
        end.on('error', () => undefined).on('close', () => other.destroy());
        end.pipe(other);
      }
    });
    // Port 0 lets the system choose a free one, which is why the port is read only after the
    // server listens.
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    const address = server.address();
    const line = new Line(typeof address === 'object' ? address!.port : 0);
    onTestFinished(() => {
      // Cut before closing: `close` only stops new connections, and the server would stay up as
      // long as an old one lasts.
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

  /**
   * Brings no connection back, only lets new ones through; the desktop has to connect again by
   * itself.
   */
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

  /**
   * The name is the task's title. It must be new in each case, because earlier tasks stay in the
   * chat and a click on two matches fails.
   */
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

  /**
   * Goes to the very end of the text, wherever the click has put the cursor, and leaves the text
   * when done.
   */
  async addLine(line: string): Promise<void> {
    await this.description.click();
    await this.page.keyboard.press('Control+End');
    await this.page.keyboard.press('Enter');
    await this.page.keyboard.type(line);
    await this.page.keyboard.press('Escape');
  }

  /**
   * The line break is typed as Enter. Unlike `addLine`, this stays in the text, so that somebody
   * else can write meanwhile; `leaveText` has to follow.
   */
  async writeBelow(line: string, added: string): Promise<void> {
    await this.description.locator('p', { hasText: line }).click();
    await this.page.keyboard.press('End');
    await this.page.keyboard.type(`\n${added}`);
  }

  async removeItem(item: string): Promise<void> {
    await this.description.locator('li p', { hasText: item }).click();
    // Selects the item's text back to its start and one step further, into the end of the item
    // before, so that Backspace takes out the item and not just its words.
    for (const key of ['End', 'Shift+Home', 'Shift+ArrowLeft', 'Backspace']) await this.page.keyboard.press(key);
  }

  async leaveText(): Promise<void> {
    await this.page.keyboard.press('Escape');
  }

  async removeLine(line: string): Promise<void> {
    await this.description.locator('p', { hasText: line }).click();
    // The first Backspace deletes the selected words, the second the empty paragraph that they
    // leave.
    for (const key of ['Home', 'Shift+End', 'Backspace', 'Backspace', 'Escape']) await this.page.keyboard.press(key);
  }

  async assign(name: string): Promise<void> {
    await this.hero.getByRole('button', { name: 'Add assignee' }).click();
    await this.page.getByRole('option', { name }).click();
  }

  async setDay(day: number): Promise<void> {
    await this.hero.getByRole('button', { name: 'Add date' }).click();
    // The pattern spans the whole cell, or day 5 would match 15 and 25 as well.
    await this.page.locator('.mat-calendar-body-cell', { hasText: new RegExp(`^\\s*${day}\\s*$`) }).click();
  }

  async remove(property: string): Promise<void> {
    await this.hero.getByRole('button', { name: `Remove ${property}` }).click();
  }

  /** Each with the place that it has in its list. */
  items(): Promise<string[]> {
    return this.description.locator('li').evaluateAll((items) =>
      (items as HTMLLIElement[]).map((item) => {
        const list = item.parentElement as HTMLOListElement;
        // Counts as the browser does: the third item of a list that starts at 1 is 1 + 2 = 3, the
        // first of one that starts at 8 is 8.
        const number = list.nodeName === 'OL' ? `${list.start + [...list.children].indexOf(item)}.` : '*';
        return `${number} ${item.textContent}`;
      }),
    );
  }

  /** The note's text as this desktop has stored it, without what is being typed. */
  async stored(messageId: string): Promise<string | undefined> {
    return contentOf((await storedRow(this.page, 'messages', messageId)) as RelayJson).details;
  }

  async shown() {
    const paragraphs = await this.description.locator('p').allTextContents();
    const isDone = await this.hero.getByRole('checkbox', { name: 'Done' }).isChecked();
    const removals = this.hero.getByRole('button', { name: /^Remove / });
    const properties = await removals.evaluateAll((buttons) => buttons.map(({ ariaLabel }) => ariaLabel));
    // Empty paragraphs are dropped and the rest sorted, as lines added on both sides at once may
    // stand in either order.
    return { title: await this.title.inputValue(), lines: paragraphs.filter(Boolean).sort(), isDone, properties };
  }
}

async function startDesks(): Promise<{ backend: Backend; desks: OpenTask[]; line: Line }> {
  const { backend, page } = await startSignedIn({ backend: { manner: 'receives' } });
  const { mqtt } = backend.deployment;
  const line = await Line.to(mqtt.port);
  // Only the port is replaced, so the second desktop takes the line to the same relay while the
  // first goes there directly.
  const deployment = { mqtt: { ...mqtt, port: line.port } };
  const { page: bensPage } = await startSignedIn({ backend, person: ben, program: { deployment } });
  return { backend, desks: [new OpenTask(page), new OpenTask(bensPage)], line };
}

it('keeps what two people do to a task while one of them is cut off', async () => {
  const { backend, desks, line } = await startDesks();
  const [ana, bens] = desks;
  const decided = 'Decided: we buy the old mill.';
  const begun = { title: 'Mill', lines: ['For four'], isDone: false };
  type Steps = (() => Promise<void>)[];
  // Steps under `together` run while both are connected, those under `apart` while the second
  // desktop is cut off. `expected` names just what differs from `begun`; `properties` stand by
  // themselves, because the phone's copy is compared without them.
  const cases: { name: string; together?: Steps; apart: Steps; expected: Partial<typeof begun>; properties?: unknown[] }[] = [
    {
      name: 'Ana writes, then Ben ticks',
      apart: [() => ana.addLine(decided), () => bens.tick()],
      expected: { lines: [decided, 'For four'], isDone: true },
    },
    {
      name: 'Ben renames, then Ana ticks',
      apart: [() => bens.rename('Old mill'), () => ana.tick()],
      expected: { title: 'Old mill', isDone: true },
    },
    {
      name: 'Ana ticks, then Ben renames',
      apart: [() => ana.tick(), () => bens.rename('Old mill')],
      expected: { title: 'Old mill', isDone: true },
    },
    {
      name: 'both write',
      apart: [() => bens.addLine('Boots'), () => ana.addLine('Maps')],
      expected: { lines: ['Boots', 'For four', 'Maps'] },
    },
    {
      name: 'Ana takes out what Ben had written, then he renames',
      together: [() => ana.addLine('Maps'), () => bens.addLine('Boots')],
      apart: [() => ana.removeLine('Boots'), () => bens.rename('Old mill')],
      expected: { title: 'Old mill', lines: ['For four', 'Maps'] },
    },
    {
      name: 'Ben reopens what Ana had ticked, then she writes',
      together: [() => bens.addLine('Boots'), () => ana.tick()],
      apart: [() => bens.tick(), () => ana.addLine('Maps')],
      expected: { lines: ['Boots', 'For four', 'Maps'] },
    },
    {
      name: 'Ben goes back to his own name, then Ana writes',
      together: [() => bens.rename('First'), () => ana.rename('Second')],
      apart: [() => bens.rename('First'), () => ana.addLine('Maps')],
      expected: { title: 'First', lines: ['For four', 'Maps'] },
    },
    {
      name: 'Ana assigns, and Ben sets a day, ticks and takes out a follower',
      apart: [() => ana.assign('Ben'), () => bens.setDay(15), () => bens.tick(), () => bens.remove('Cleo Marsh')],
      expected: { isDone: true },
      properties: [expect.stringMatching(/ 15, /), 'Remove Ben Ode', 'Remove Ben Ode'],
    },
  ];
  for (const [place, { name, together = [], apart, expected, properties = ['Remove Cleo Marsh'] }] of cases.entries()) {
    const title = `Mill ${place + 1}`;
    const fields = note({ title, details: 'For four', noteType: 'Task' }, { linkId: cleo, fullName: 'Cleo Marsh' });
    const [task] = await backend.control.write({ from: cleo, to: design, text: '', fields });
    for (const desk of desks) await desk.open(title);
    for (const step of together) {
      // Both desktops show the same at this point, so one look serves for both. Each must then
      // differ from it before the next step, which therefore has to change something that `shown`
      // returns.
      const before = await ana.shown();
      await step();
      for (const desk of desks) await expect.poll(() => desk.shown(), { message: name }).not.toEqual(before);
    }

    line.cut();
    for (const step of apart) await step();
    line.mend();
    // Later entries win: the second case starts as 'Mill 2', but its expected title 'Old mill'
    // replaces that.
    const wanted = { ...begun, title, ...expected };
    for (const desk of desks) await expect.poll(() => desk.shown(), { message: name }).toEqual({ ...wanted, properties });
    // Reads the task from the history of Cleo, who has no desktop here and changes nothing, so
    // what she has must have come from the other two.
    const onThePhone = async () => {
      const history = await backend.control.history({ person: cleo, conversation: design });
      const content = contentOf(history.find(({ messageId }) => messageId === task.messageId)!);
      const lines = content.details?.split('\n').filter(Boolean).sort();
      return { title: content.title, lines, isDone: content.taskStatus === 1 };
    };
    await expect.poll(onThePhone, { message: name }).toEqual(wanted);
    for (const desk of desks) await desk.close();
  }
});

it('keeps a list that two people change at the same time, and counts it anew', async () => {
  const { backend, desks, line } = await startDesks();
  const [ana, bens] = desks;
  const numbered = '1.  Milk\n2.  Bread\n3.  Eggs\n4.  Salt';
  // Neither leaves the text until both have typed, so each change meets one that is still being
  // made. One item comes and one goes: 'Honey' becomes number 2 and 'Eggs' stays number 3.
  const change = async () => {
    await ana.writeBelow('Milk', 'Honey');
    await bens.removeItem('Bread');
    for (const desk of desks) await desk.leaveText();
  };
  const cutOff = async () => {
    line.cut();
    await change();
    line.mend();
  };
  const cases = [
    { name: 'Cut off', details: numbered, steps: cutOff, expected: '1.  Milk\n2.  Honey\n3.  Eggs\n4.  Salt' },
    { name: 'Typing', details: numbered, steps: change, expected: '1.  Milk\n2.  Honey\n3.  Eggs\n4.  Salt' },
    { name: 'Phone', details: '- Milk\n- Bread\n- Eggs', steps: cutOff, expected: '*   Milk\n*   Honey\n*   Eggs' },
    { name: 'Dates', details: '3. May: oars\n3. May: sails', steps: () => bens.tick(), expected: '3. May: oars\n3. May: sails' },
  ];
  // In the 'Dates' case only the box is ticked, so the text must come back unchanged, both lines
  // still with a 3. As `items` counts from the start of a list, each of them has to be a list of
  // its own; in one list the second would be 4.
  for (const { name, details, steps, expected } of cases) {
    const fields = note({ title: name, details, noteType: 'Task' }, { linkId: cleo, fullName: 'Cleo Marsh' });
    const [task] = await backend.control.write({ from: cleo, to: design, text: '', fields });
    for (const desk of desks) await desk.open(name);
    await steps();
    const onThePhone = async () => {
      const history = await backend.control.history({ person: cleo, conversation: design });
      const content = contentOf(history.find(({ messageId }) => messageId === task.messageId)!);
      return [content.details, content.taskStatus === 1];
    };
    await expect.poll(onThePhone, { message: name }).toEqual([expected, name === 'Dates']);
    // Shortens the first run of spaces to one, as `items` gives it: '1.  Milk' becomes '1. Milk',
    // '*   Honey' becomes '* Honey'.
    const items = expected.split('\n').map((item) => item.replace(/ +/, ' '));
    for (const desk of desks) await expect.poll(() => desk.items(), { message: name }).toEqual(items);
    for (const desk of desks) await desk.close();
  }
});

it('leaves each line below its own heading or item when two people type at the same time', async () => {
  const { backend, desks } = await startDesks();
  // The dates 1, 8 and 15 have gaps that must stay as they are, and the nested item tells whether
  // a new line keeps its depth.
  const begun = 'Mon\n\nTue\n\n1.  May\n8.  May\n15.  May\n\n*   Boat\n    *   Oars\n*   Tent';
  const joined = 'Mon\nBen\n\nTue\nBen\n\n1.  May\n8.  May\n15.  May\n\n*   Boat\n    *   Oars\n    *   Rope\n*   Car\n*   Tent';
  // Runs twice with the desktops swapped, so that each is once the first to leave the text.
  for (const [title, [one, other]] of Object.entries({ 'Ana first': desks, 'Ben first': desks.toReversed() })) {
    const fields = note({ title, details: begun }, { linkId: cleo, fullName: 'Cleo Marsh' });
    const [{ messageId }] = await backend.control.write({ from: cleo, to: design, text: '', fields });
    for (const desk of desks) await desk.open(title);
    await one.writeBelow('Mon', 'Ben');
    // The same word goes below both headings, so the words alone cannot tell where a line belongs.
    await other.writeBelow('Tue', 'Ben');
    // Two Enters: the first makes an empty item below 'Oars', the second lifts it out to the outer
    // list, where 'Car' is typed. 'Rope' stays on the inner level.
    await one.writeBelow('Oars', '\nCar');
    await other.writeBelow('Oars', 'Rope');
    await one.leaveText();
    // The first one's text has to reach the other desktop's store while the other is still typing;
    // only then does the other leave, and its own lines must be joined to what has come.
    await expect.poll(() => other.stored(messageId)).toContain('Car');
    await other.leaveText();
    for (const desk of desks) await expect.poll(() => desk.stored(messageId)).toBe(joined);
    for (const desk of desks) await desk.close();
  }
});
