import { ChangeDetectionStrategy, Component, computed, inject, input, type OnDestroy, viewChild } from '@angular/core';
import type { RelayJson } from '@core/records';
import { NoteEditor } from '@notes';
import { ChatThreadState, ColumnActions, elementId } from '../../core';
import { QuickActions } from '../bubble/quick-actions';
import { ReactionsRow } from '../bubble/reactions-row';
import { MessageResponses } from '../message-responses';

/** A note at the top of its own thread: its form, in which every member may change it. */
@Component({
  selector: 'app-note-hero',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [NoteEditor, QuickActions, ReactionsRow],
  host: {
    class: 'note-highlight-wrapper',
    '[id]': 'id()',
    '(pointerenter)': 'quickActions().isAwake.set(true)',
    '(focusin)': 'onNoteDescriptionFocusChange($event.target)',
    '(focusout)': 'onNoteDescriptionFocusChange(null)',
    '(contextmenu)': 'onNoteDetailsRightClick($event)',
  },
  styles: `
    :host {
      position: relative;
      display: block;
      margin-block: var(--vm-5) var(--vm-4);
      padding: var(--vm-6) var(--vm-6) var(--vm-5);
      border-radius: var(--vm-r-lg);
      background: var(--vm-surface);
      box-shadow:
        0 0 0 1px var(--vm-other-line),
        var(--vm-shadow-1);
    }
    :host > .vm-actions.is-awake {
      inset-inline: auto var(--vm-5);
    }
    :host(:hover) > .vm-actions.is-awake {
      opacity: 1;
      pointer-events: auto;
    }
  `,
  template: `
    <app-note-editor [message]="root()" [conversation]="conversation" [isReadOnly]="state.facts().isCutOff" />
    @if (hasReactions()) {
      <app-reactions-row [message]="root()" />
    }
    <app-quick-actions [message]="root()" />
  `,
})
export class NoteHero implements OnDestroy {
  readonly root = input.required<RelayJson>();

  protected readonly state = inject(ChatThreadState);
  private readonly responses = inject(MessageResponses);
  private readonly actions = inject(ColumnActions);

  protected readonly quickActions = viewChild.required(QuickActions);
  protected readonly conversation = this.state.currentSelectedConversation();
  protected readonly id = computed(() => elementId('bubble_', this.state.chatType(), this.root().messageId));
  protected readonly hasReactions = computed(() => this.responses.reactionsTo(this.root().messageId).usersReaction.size > 0);

  ngOnDestroy(): void {
    this.onNoteDescriptionFocusChange(null);
  }

  protected onNoteDescriptionFocusChange(focused: EventTarget | null): void {
    this.state.isNoteDescriptionFocused.set(focused instanceof Element && !!focused.closest('.note-description-editor'));
  }

  /** A text field keeps the window's own menu, with its spelling and pasting. */
  protected onNoteDetailsRightClick(event: MouseEvent): void {
    if ((event.target as Element).closest('textarea, input, .vm-editor')) return;
    event.preventDefault();
    event.stopPropagation();
    this.actions.onRightClick(this.root(), event);
  }
}
