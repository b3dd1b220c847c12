import {
  ChangeDetectionStrategy,
  Component,
  effect,
  ElementRef,
  inject,
  input,
  type OnDestroy,
  output,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import { mergeLines } from '@core/records';
import { UserState } from '@core/state/user-state';
import { DirectoryEntries, People } from '@groups';
import type { EditorHost, MentionSuggestions, TextFormat } from '@ui/editor/editor-host';
import { FormatBar } from '@ui/editor/format-bar';
import { MentionList } from '@ui/editor/mention-list';
import { RichEditor } from '@ui/editor/rich-editor';

/** Kept free above and below the caret: two lines' worth. */
const CLEARANCE_PX = 28;

/**
 * A note's description in the rich-text editor. It grows within whatever scrolls around it; while it has the keyboard,
 * its format bar floats at the bottom of that, and the caret is kept clear of the bar.
 */
@Component({
  selector: 'app-note-description',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [FormatBar, MentionList],
  host: { class: 'note-description-editor', '(focusout)': 'onFocusOut($event)', '(click)': 'onClick($event)' },
  styleUrl: './note-description.css',
  template: `
    <div #mount (pointerup)="revealCaret()"></div>
    @if (suggestions(); as offer) {
      <app-mention-list [suggestions]="offer" [style]="listPlace()" />
    }
    <!-- A press on a button leaves caret and keyboard in the text. -->
    <div #bar class="vm-composer__bar" (mousedown)="$event.preventDefault()">
      <app-format-bar [activeFormats]="activeFormats()" [editor]="editor" />
    </div>
  `,
})
export class NoteDescription implements OnDestroy {
  /** Markdown. A new value that comes while text is being typed is joined with it when that is reported. */
  readonly details = input.required<string>();
  readonly conversation = input.required<Conversation>();
  /** The new text, when the keyboard has left it or `report` is called. */
  readonly changed = output<string>();

  private readonly people = inject(People);
  private readonly entries = inject(DirectoryEntries);
  private readonly users = inject(UserState);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly mount = viewChild.required<ElementRef<HTMLElement>>('mount');
  private readonly bar = viewChild.required<ElementRef<HTMLElement>>('bar');

  protected readonly activeFormats = signal<TextFormat[]>([]);
  protected readonly suggestions = signal<MentionSuggestions | null>(null);
  protected readonly listPlace = signal<Record<string, string>>({});
  private isDirty = false;
  /** What the editor made of the last value. It may be spelt differently from that, and is no change. */
  private lastValue = '';
  /** What somebody else has made of the text since the typing began. */
  private arrived: string | null = null;

  private readonly field = this.element.ownerDocument.createElement('div');
  readonly editor = new RichEditor(this.field, this.host());

  constructor() {
    effect(() => this.mount().nativeElement.append(this.field));
    effect(() => {
      const details = this.details();
      const isNews = details !== this.lastValue;
      if (this.isDirty) this.arrived = isNews ? details : null;
      else if (isNews) untracked(() => this.load(details));
    });
  }

  /** A field that goes with its window is never told that it was left. */
  ngOnDestroy(): void {
    untracked(() => this.report());
    this.editor.destroy();
  }

  /** What is not reported yet. */
  typed(): string | undefined {
    if (!this.isDirty) return undefined;
    const typed = this.editor.getMarkdown();
    return this.arrived === null ? typed : mergeLines(this.lastValue, this.arrived, typed);
  }

  report(): void {
    if (!this.isDirty) return;
    const [before, typed, arrived] = [this.lastValue, this.editor.getMarkdown(), this.arrived];
    this.isDirty = false;
    this.arrived = null;
    if (arrived === null) {
      this.lastValue = typed;
      if (typed !== before) this.changed.emit(typed);
      return;
    }
    // The host gives the joined text back, and so it comes into the editor.
    this.load(arrived);
    const joined = mergeLines(before, this.lastValue, typed);
    if (joined !== this.lastValue) this.changed.emit(joined);
  }

  protected onFocusOut({ relatedTarget }: FocusEvent): void {
    if (!this.element.contains(relatedTarget as Node | null)) this.report();
  }

  /** The room of the unseen bar counts as part of the field. */
  protected onClick({ target }: MouseEvent): void {
    if (target === this.element) this.editor.focus();
  }

  protected revealCaret(): void {
    const scroller = scrollerOf(this.element);
    const bar = this.bar().nativeElement;
    const [caret, view] = [this.editor.caretRect(), scroller.getBoundingClientRect()];
    const barTop = view.bottom - parseFloat(getComputedStyle(bar).bottom) - bar.offsetHeight;
    const [below, above] = [caret.bottom + CLEARANCE_PX - barTop, caret.top - CLEARANCE_PX - view.top];
    scroller.scrollTop += below > 0 ? below : Math.min(above, 0);
  }

  private load(details: string): void {
    this.editor.follow(details);
    this.lastValue = this.editor.getMarkdown();
  }

  private host(): EditorHost {
    return {
      placeholder: 'Add description',
      getFeedItems: (query) => this.entries.mentionable(this.people.membersOf(this.conversation()), query),
      nameOf: (id) => this.users.getMentionName(id),
      onChange: () => (this.isDirty = true),
      revealCaret: () => this.revealCaret(),
      onFormats: (formats) => this.activeFormats.set(formats),
      onSuggestions: (suggestions) => {
        if (suggestions && !this.suggestions()) this.placeList();
        this.suggestions.set(suggestions);
      },
    };
  }

  /** At the caret, on the side that has more room. */
  private placeList(): void {
    const [caret, box] = [this.editor.caretRect(), this.element.getBoundingClientRect()];
    const view = scrollerOf(this.element).getBoundingClientRect();
    const opensUp = caret.top > (view.top + view.bottom) / 2;
    this.listPlace.set({
      left: `min(${caret.left - box.left}px, 100% - 280px)`,
      ...(opensUp ? { bottom: `${box.bottom - caret.top}px` } : { top: `${caret.bottom - box.top}px` }),
    });
  }
}

function scrollerOf(element: Element): Element {
  const parent = element.parentElement;
  if (!parent) return element;
  return /auto|scroll/.test(getComputedStyle(parent).overflowY) ? parent : scrollerOf(parent);
}
