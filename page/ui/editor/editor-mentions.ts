import type { Editor, Range } from '@tiptap/core';
import Mention from '@tiptap/extension-mention';
import type { SuggestionMatch, SuggestionProps } from '@tiptap/suggestion';
import type { ResolvedPos } from '@tiptap/pm/model';
import type { EditorHost, Mentionable } from './editor-host';

/**
 * Up to two names behind an "@" that is no part of an address. What comes before one in an address is Latin, while a Chinese text
 * has no blanks: "你好@ben".
 */
const CALL = /(?<![a-z\d._+-]|(?:https?:\/\/|www\.)\S*)@([^\s@]+(?: [^\s@]+)?)?$/iu;

/** The list of people after "@": who is on it and which keys move through it. The host draws it. */
export class EditorMentions {
  private offer: SuggestionProps<Mentionable> | null = null;
  private active = 0;

  readonly extension = Mention.configure({
    HTMLAttributes: { class: 'mention' },
    deleteTriggerWithBackspace: true,
    suggestion: {
      findSuggestionMatch: ({ $position }) => callBefore($position),
      items: ({ query, editor }) => (editor.isActive('code') ? [] : this.host.getFeedItems(query)),
      command: ({ editor, range, props }) => writeMention(editor, range, props),
      render: () => ({
        onStart: (offer) => this.show(offer),
        onUpdate: (offer) => this.show(offer),
        onExit: () => this.show(null),
      }),
    },
  });

  constructor(private readonly host: EditorHost) {}

  get isOpen(): boolean {
    return !!this.offer?.items.length;
  }

  /** Nobody who can't be mentioned here. */
  findPerson(id: string): Mentionable | undefined {
    const name = this.host.nameOf(id);
    return name ? this.host.getFeedItems(name).find((person) => person.id === id) : undefined;
  }

  /** Answers whether it took the key. */
  handleKeyDown({ key, shiftKey }: KeyboardEvent): boolean {
    const people = this.offer?.items ?? [];
    if (people.length === 0 || shiftKey) return false;
    if (key === 'Enter' || key === 'Tab') this.pick(people[this.active]);
    else if (key === 'ArrowDown') this.show(this.offer, (this.active + 1) % people.length);
    else if (key === 'ArrowUp') this.show(this.offer, (this.active || people.length) - 1);
    else return false;
    return true;
  }

  private show(offer: SuggestionProps<Mentionable> | null, active = 0): void {
    [this.offer, this.active] = [offer, active];
    this.host.onSuggestions(offer?.items.length ? { people: offer.items, active, pick: (person) => this.pick(person) } : null);
  }

  private pick({ id, name }: Mentionable): void {
    this.offer?.command({ id, label: name });
  }
}

/** With a blank after it, and in the format in which the person is writing. */
function writeMention({ view, state }: Editor, { from, to }: Range, attributes: object): void {
  const { schema, doc, tr } = state;
  const [$to, marks] = [doc.resolve(to), doc.resolve(from + 1).marks()];
  const mention = schema.nodes['mention'].create(attributes, null, marks);
  const end = $to.nodeAfter?.text?.startsWith(' ') ? to + 1 : to;
  view.dispatch(tr.replaceWith(from, end, [mention, schema.text(' ', marks)]).scrollIntoView());
  view.focus();
}

function callBefore({ nodeBefore, pos }: ResolvedPos): SuggestionMatch {
  const [text, query = ''] = CALL.exec(nodeBefore?.text ?? '') ?? [];
  return text ? { range: { from: pos - text.length, to: pos }, query, text } : null;
}
