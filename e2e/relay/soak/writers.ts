import type { Locator } from 'playwright-core';
import type { RelayJson } from '@core/records';
import { withdrawalOf } from '../../../backend/device/drafts';
import type { Backend } from '../../../backend/server';
import { Column } from '../../support/column';
import { attach, editorOf, send } from '../../support/composer';
import type { Program } from '../../support/program';
import { seeded } from '../../support/signed-in';
import { storedRows } from '../observations';

const { ana, cleo, dov, design, allHands } = seeded;

export interface MessageRef {
  messageId: string;
  /** Its id on Ana's devices. */
  conversation: string;
}

interface WritingExtras {
  attach?: 'picture' | 'file';
  /** The root's id. */
  threadId?: string;
}

/** A device that takes part. Each member is done when the device itself holds the outcome. */
export interface Writer {
  readonly name: string;
  readonly person: string;
  /** The one that it reacts with. */
  readonly emoji: string;
  /** Gives the message's id. */
  write(conversation: string, text: string, more?: WritingExtras): Promise<string>;
  edit(message: MessageRef, text: string): Promise<void>;
  delete(message: MessageRef): Promise<void>;
  react(message: MessageRef, stands: boolean): Promise<void>;
}

/** To Cleo, the chat between the two goes by Ana's id. */
export function idFor(person: string, conversation: string): string {
  return person === cleo && conversation === cleo ? ana : conversation;
}

/** One of Ana's desktops, or of Cleo's, worked through its screen. */
export class Desktop implements Writer {
  readonly emoji = '👍';

  constructor(
    readonly name: string,
    readonly program: Program,
    readonly person: string = ana,
  ) {}

  async write(conversation: string, text: string, { attach: file }: WritingExtras = {}): Promise<string> {
    const column = await this.open(conversation);
    if (file) await attach(column.root, { picture: 'assets/appIcon.png', file: 'assets/icon.svg' }[file]);
    await send(column.root, text);
    // A program that ends during the upload leaves it to the person to send the file again.
    if (file) await expect.poll(() => this.uploadStatusOf(text)).toBe('completed');
    return (await column.row(text).getAttribute('data-message-id'))!;
  }

  async edit(message: MessageRef, text: string): Promise<void> {
    const { root } = await this.find(message);
    await this.choose(message, 'Edit');
    await root.getByText('Edit Message').waitFor();
    await editorOf(root).press('ControlOrMeta+a');
    await send(root, text);
    await this.row(message).getByText(text, { exact: true }).waitFor();
  }

  async delete(message: MessageRef): Promise<void> {
    await this.find(message);
    await this.choose(message, 'Delete');
    await this.program.page.getByRole('button', { name: 'Yes' }).click();
    await this.row(message).getByText('Message was deleted').waitFor();
  }

  async react(message: MessageRef, stands: boolean): Promise<void> {
    await this.find(message);
    const chip = this.row(message).locator('.vm-reaction[aria-pressed="true"]', { hasText: this.emoji });
    if (stands) {
      await this.row(message).locator('.vm-text').hover();
      // By key: the button hides when an arriving message moves its bubble from under the pointer.
      await this.row(message).getByRole('button', { name: 'Add reaction', exact: true }).press('Enter');
      await this.program.page.locator('app-reaction-strip').getByRole('button', { name: this.emoji }).click();
    } else {
      await chip.click();
    }
    await chip.waitFor({ state: stands ? 'attached' : 'detached' });
  }

  /** By key: others write all the time, and a row that seldom stands still is hard to click. */
  async open(conversation: string): Promise<Column> {
    const { page } = this.program;
    const id = idFor(this.person, conversation);
    const column = new Column(page, id);
    // A message that arrives just then moves the row away from the keyboard.
    const press = async () => {
      await page.locator(`[id="convo_${id}"]`).first().press('Enter');
      await column.root.waitFor({ timeout: 5000 });
    };
    await vi.waitFor(press, { timeout: 90_000 });
    return column.landed();
  }

  private async uploadStatusOf(text: string): Promise<string | undefined> {
    const messages = await storedRows<RelayJson>(this.program.page, 'messages');
    return messages.find(({ msg }) => msg === text)?.uploadStatus;
  }

  /** Brings the message to where nothing floats above it. */
  private async find(message: MessageRef): Promise<Column> {
    const column = await this.open(message.conversation);
    await this.row(message).evaluate((row) => row.scrollIntoView({ block: 'center' }));
    return column;
  }

  private row({ messageId }: MessageRef): Locator {
    return this.program.page.locator(`[data-message-id="${messageId}"]`);
  }

  private async choose(message: MessageRef, entry: string): Promise<void> {
    await this.row(message).locator('.vm-text').click({ button: 'right' });
    await this.program.page.getByRole('menuitem', { name: entry, exact: true }).click();
  }
}

/** Ana's phone or Cleo's. Only these write replies in threads. */
export class Phone implements Writer {
  readonly emoji = '😀';
  /** By the id of the message reacted to. */
  private readonly reactions = new Map<string, RelayJson>();

  constructor(
    readonly name: string,
    readonly person: string,
    protected readonly control: Backend['control'],
  ) {}

  async write(conversation: string, text: string, more: WritingExtras = {}): Promise<string> {
    const [{ messageId }] = await this.control.write({ from: this.person, to: this.idOf(conversation), text, ...more });
    return messageId;
  }

  async edit({ messageId }: MessageRef, text: string): Promise<void> {
    await this.control.edit({ person: this.person, messageId, text });
  }

  async delete({ messageId }: MessageRef): Promise<void> {
    await this.control.delete({ person: this.person, messageId });
  }

  async react({ messageId, conversation }: MessageRef, stands: boolean): Promise<void> {
    const { person, emoji, control } = this;
    if (stands) return void this.reactions.set(messageId, await control.react({ person, messageId, emoji }));
    const fields = withdrawalOf(this.reactions.get(messageId)!);
    await control.write({ from: person, to: this.idOf(conversation), text: '', fields });
  }

  /** Oldest first. */
  history(conversation: string): Promise<RelayJson[]> {
    return this.control.history({ person: this.person, conversation: this.idOf(conversation) });
  }

  private idOf(conversation: string): string {
    return idFor(this.person, conversation);
  }
}

/** Dov's phone. He is in the large group, joins the small one, and leaves it again. */
export class Visitor extends Phone {
  private isVisiting = false;

  constructor(control: Backend['control']) {
    super("Dov's phone", dov, control);
  }

  isIn(conversation: string): boolean {
    return conversation === allHands || (conversation === design && this.isVisiting);
  }

  async joinOrLeave(): Promise<void> {
    const [person, path] = this.isVisiting ? [dov, 'remove-group-member'] : [ana, 'add-group-member'];
    const order = { person, method: 'POST', path: `/v2/group/${path}/${design}`, body: { members: [dov] } };
    const told = async () => (await this.control.publications(`${design}/events`)).length;
    const toldBefore = await told();
    expect(await this.control.request(order)).toMatchObject({ status: 200 });
    // Nobody writes or leaves so fast that the others hear of the entry afterwards.
    await expect.poll(told).not.toBe(toldBefore);
    this.isVisiting = !this.isVisiting;
  }
}
