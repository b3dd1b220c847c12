import { WindowEvents } from '@account/host/window-events.service';
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  ElementRef,
  inject,
  input,
  linkedSignal,
  type OnDestroy,
  output,
  type Signal,
  signal,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import type { Conversation } from '@core/conversations/conversation';
import { KeyboardOwner } from '@ui/keyboard';
import { MessageText } from '@core/messages/message-text';
import { type NoteContentJson, type NotePriority, NotePriorityEnum, NoteTypeEnum, toggledStatus } from '@core/records';
import { Icon } from '@ui/icon';
import { KeyLeadsTo } from '@ui/key-leads-to';
import { OneLine } from '@ui/one-line';
import { Menus } from '@ui/overlays';
import { Tooltip } from '@ui/tooltip';
import { chevronDownOutline, flag } from 'ionicons/icons';
import { NoteKind } from '../card/note-kind';
import { priorityChipOf } from '../card/note-look';
import { NoteChip } from './note-chip';
import { NoteDescription } from './note-description';
import { NoteDueRow } from './note-due';
import { NoteLabels } from './note-labels';
import { NotePeople } from './note-people';
import { NoteRow } from './note-row';

/**
 * The form of a note or task. It reports the fields that the person changed, and its host gives it the changed content
 * back. Rows that the host puts into it stand first among the properties. It is heavy: load it lazily.
 */
@Component({
  selector: 'app-notes-preview-edit',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [
    Icon,
    KeyLeadsTo,
    MessageText,
    NoteChip,
    NoteDescription,
    NoteDueRow,
    NoteKind,
    NoteLabels,
    NotePeople,
    NoteRow,
    OneLine,
    Tooltip,
  ],
  templateUrl: './notes-preview-edit.component.html',
  styleUrl: './notes-preview-edit.component.css',
})
export class NotesPreviewEditComponent implements OnDestroy {
  readonly noteContentJson = input.required<NoteContentJson>();
  readonly currentSelectedConversation = input.required<Conversation>();
  /** The note is a saved one. */
  readonly editMode = input(false);
  readonly isReadOnly = input(false);
  /** Title and description are reported when the keyboard leaves them, all else at once. */
  readonly updateNoteEvent = output<Partial<NoteContentJson>>();

  private readonly keyboard = inject(KeyboardOwner);
  private readonly menus = inject(Menus);
  private readonly description = viewChild(NoteDescription);
  private readonly labels = viewChild(NoteLabels);
  /** The keyboard is here, or was here last. */
  private isInUse = false;

  protected readonly icons = { chevronDownOutline, flag };
  protected readonly priority = computed(() => priorityChipOf(this.noteContentJson().priority));
  protected readonly moreOptions = signal(false);
  /** A row that was shown stays, also when its value is removed. */
  protected readonly showsPriority = staysTrue(() => this.moreOptions() || !!this.priority());
  protected readonly showsLabels = staysTrue(() => this.moreOptions() || this.noteContentJson().labels.length > 0);
  /** Null while nothing is typed that was not reported. It goes with the right to write. */
  protected readonly typedTitle = linkedSignal<boolean, string | null>({ source: this.isReadOnly, computation: () => null });

  constructor() {
    const form = inject<ElementRef<Element>>(ElementRef).nativeElement;
    const ownWindow = () => (this.editMode() ? null : form.closest('.vm-dialog'));
    // Words that are begun at a button belong to the description. Around a saved note lies a chat, which would get them.
    this.keyboard.addTarget({
      get place() {
        return ownWindow() ?? form;
      },
      isText: true,
      isOpen: () => this.isInUse && !this.isReadOnly(),
      take: () => this.description()?.editor.focus(),
      preview: (signs) => this.description()?.editor.preview(signs),
      insert: (signs) => this.description()?.editor.insertText(signs),
      follow: (focused) => {
        this.isInUse = !!focused;
        this.labels()?.follow(focused);
      },
    });
    inject(WindowEvents)
      .appClosedCall.pipe(takeUntilDestroyed())
      .subscribe(() => this.reportAll());
  }

  ngOnDestroy(): void {
    this.reportTitle();
  }

  /** Reports what is typed without waiting for the keyboard to leave, and without a change to the fields. */
  reportTexts(): void {
    this.reportTitle();
    this.description()?.report();
  }

  /** Also the label that is being typed. */
  reportAll(): void {
    this.reportTexts();
    this.labels()?.addTypedLabel();
  }

  /** What is typed and not reported. */
  typedTexts(): Partial<NoteContentJson> {
    return { title: this.typedTitle()?.trim(), details: this.description()?.typed() };
  }

  protected onTitleLeft(): void {
    this.reportTitle();
    this.typedTitle.set(null);
  }

  private reportTitle(): void {
    const title = this.typedTitle()?.trim();
    if (title !== undefined && title !== this.noteContentJson().title.trim()) this.updateNoteEvent.emit({ title });
  }

  /** In a saved note Escape only leaves the field. A new note's window closes on it. */
  protected onEscape(event: Event): void {
    if (!this.editMode() || event.defaultPrevented) return;
    event.preventDefault();
    this.leave();
  }

  /** For the chat around a saved note. In its window, a new one has the keyboard to itself. */
  protected leave(): void {
    this.isInUse = !this.editMode();
    this.keyboard.leave();
  }

  protected changeTaskStatus(): void {
    this.updateNoteEvent.emit(toggledStatus(this.noteContentJson()));
  }

  protected async chooseType(at: Element): Promise<void> {
    const noteType = await this.menus.choose(
      at,
      Object.values(NoteTypeEnum).map((value) => ({ label: value, value })),
    );
    if (noteType && noteType !== this.noteContentJson().noteType) this.updateNoteEvent.emit({ noteType });
  }

  protected async choosePriority(at: Element): Promise<void> {
    const items = Object.entries(NotePriorityEnum).map(([key, label]) => ({ label, value: key as NotePriority, icon: flag }));
    const priority = await this.menus.choose(at, items, { menuClass: 'vm-menu--priority' });
    if (priority && priority !== this.noteContentJson().priority) this.updateNoteEvent.emit({ priority });
  }
}

function staysTrue(condition: () => boolean): Signal<boolean> {
  return linkedSignal<boolean, boolean>({ source: condition, computation: (isTrue, before) => isTrue || !!before?.value });
}
