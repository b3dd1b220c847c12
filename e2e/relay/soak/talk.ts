import { seeded } from '../../support/signed-in';
import type { Dice } from './dice';
import { type MessageRef, Phone, Visitor, type Writer } from './writers';

/** A peer, a small group and a large one. */
export const CONVERSATIONS: string[] = [seeded.cleo, seeded.design, seeded.allHands];
/** Tells what is said here from what the accounts began with. */
export const PREFIX = 'Soak';

const ACTS = ['text', 'text', 'file', 'reply', 'edit', 'edit', 'delete', 'react', 'react', 'withdraw', 'visit', 'visit'] as const;

type Act = (typeof ACTS)[number];

/** A message as it has to end on every device. */
export interface Said extends MessageRef {
  text: string;
  author: Writer;
  kind: 'text' | 'file' | 'reply';
  isEdited?: boolean;
  /** "<link id> <emoji>" */
  reactions: Set<string>;
}

/** Lets the devices write, change and react as the dice say, and keeps what must come of it. */
export class Talk {
  /** Without those that were deleted. */
  messages: Said[] = [];
  /** A queue that is out of order can't tell who wrote before leaving. */
  isVisitorAtRest = false;
  /** What was done, for the reader of a failure. */
  readonly steps: string[] = [];

  private readonly settled = new Set<Said>();
  /** A toggle needs to know how the reaction stands, so it is left to one device until all agree again. */
  private readonly togglers = new Map<string, Writer>();
  private acts: Act[] = [];
  private readonly writers: Writer[];

  constructor(
    private readonly dice: Dice,
    writers: Writer[],
    private readonly visitor: Visitor,
  ) {
    this.writers = [...writers, visitor];
  }

  /** Every device has all that was said, and may answer or change it from now on. */
  settle(): void {
    for (const message of this.messages) this.settled.add(message);
    this.togglers.clear();
  }

  /** Each act has its turn before any comes again. */
  async step(absent?: Writer): Promise<void> {
    if (this.acts.length === 0) this.acts = this.dice.shuffled(ACTS);
    const act = this.acts.pop()!;
    if (act === 'visit' && !this.isVisitorAtRest) {
      this.steps.push(`${this.visitor.name} joins or leaves`);
      return this.visitor.joinOrLeave();
    }
    const writers = this.writers.filter(
      (each) => each !== absent && (each instanceof Phone || (act !== 'file' && act !== 'reply')),
    );
    if (act === 'visit') return this.writeSomewhere(this.visitor);
    if (act === 'text' || act === 'file') return this.writeSomewhere(this.dice.pick(writers), act);

    const chances = writers.flatMap((writer) =>
      this.messages.filter((message) => this.allows(act, writer, message)).map((message) => ({ writer, message })),
    );
    if (chances.length === 0) return this.writeSomewhere(this.dice.pick(writers));
    // Among the latest, so that changes meet their message, and each other, on the way.
    const chosen = this.dice.pick([...new Set(chances.map(({ writer }) => writer))]);
    const { writer, message } = this.dice.pick(chances.filter((chance) => chance.writer === chosen).slice(-2));
    if (act === 'reply') return this.write(writer, message.conversation, act, message.messageId);
    return this.change(act, writer, message);
  }

  async write(author: Writer, conversation: string, kind: Said['kind'] = 'text', threadId?: string): Promise<void> {
    const text = this.note(`${author.name}: ${kind} in conversation ${CONVERSATIONS.indexOf(conversation)}`);
    const attach = kind === 'file' ? this.dice.pick(['picture', 'file'] as const) : undefined;
    this.messages.push({
      messageId: await author.write(conversation, text, { attach, threadId }),
      conversation,
      text,
      author,
      kind,
      reactions: new Set(),
    });
  }

  private writeSomewhere(author: Writer, kind?: Said['kind']): Promise<void> {
    return this.write(author, this.dice.pick(CONVERSATIONS.filter((id) => isIn(id, author))), kind);
  }

  private allows(act: Act, writer: Writer, message: Said): boolean {
    // A visitor lacks what was said while he was away.
    const isHeld = this.settled.has(message) && !(writer instanceof Visitor);
    if (!isIn(message.conversation, writer) || (message.author !== writer && !isHeld)) return false;
    if (act === 'reply') return message.kind !== 'reply';
    if (message.kind !== 'text' && !(writer instanceof Phone)) return false;
    if (act === 'edit' || act === 'delete') return message.author.person === writer.person;
    const toggler = this.togglers.get(message.messageId + reactionOf(writer)) ?? writer;
    return toggler === writer && message.reactions.has(reactionOf(writer)) === (act === 'withdraw');
  }

  private async change(act: Act, writer: Writer, message: Said): Promise<void> {
    const text = this.note(`${writer.name}: ${act} "${message.text}"`);
    if (act === 'edit') {
      await writer.edit(message, text);
      Object.assign(message, { text, isEdited: true });
    } else if (act === 'delete') {
      await writer.delete(message);
      this.messages = this.messages.filter((other) => other !== message);
    } else {
      await writer.react(message, act === 'react');
      message.reactions[act === 'react' ? 'add' : 'delete'](reactionOf(writer));
      this.togglers.set(message.messageId + reactionOf(writer), writer);
    }
  }

  /** Gives a text that names the step. */
  private note(step: string): string {
    const text = `${PREFIX} ${this.steps.length}`;
    this.steps.push(`${text}, ${step}`);
    return text;
  }
}

function isIn(conversation: string, writer: Writer): boolean {
  return !(writer instanceof Visitor) || writer.isIn(conversation);
}

function reactionOf({ person, emoji }: Writer): string {
  return `${person} ${emoji}`;
}
