import type { NameOf } from '../markdown/message-syntax';

export type ToggledFormat = 'bold' | 'italic' | 'strike' | 'orderedList' | 'bulletList' | 'blockquote' | 'code' | 'codeBlock';
export type TextFormat = ToggledFormat | 'link';

export interface Mentionable {
  id: string;
  name: string;
  photo?: string | null;
  /** Tells people of the same name apart. */
  detail?: string;
}

/** The people on offer after "@". */
export interface MentionSuggestions {
  people: readonly Mentionable[];
  /** The index of the one that Enter would take. */
  active: number;
  pick(person: Mentionable): void;
}

/** What an editor needs of the view that it works for, and what it tells it. */
export interface EditorHost {
  placeholder: string;
  /** Who can be mentioned, given what was typed after "@". */
  getFeedItems(query: string): Mentionable[];
  nameOf: NameOf;
  /** Enter without Shift. Where there is nothing to submit, it begins a new block. */
  onSubmit?(): void;
  /** The person changed the text. */
  onChange(): void;
  /** The person took all of the text out, be it that something else takes its place. It comes before the change. */
  onCleared?(): void;
  onFocus?(): void;
  /** For a host that does the scrolling, in place of the editor: the caret is to come into view. */
  revealCaret?(): void;
  /** The formats at the caret, after every step. */
  onFormats(formats: TextFormat[]): void;
  /** Null closes the list. */
  onSuggestions(suggestions: MentionSuggestions | null): void;
}
