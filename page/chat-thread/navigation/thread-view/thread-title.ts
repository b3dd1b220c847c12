import { DatePipe } from '@angular/common';
import { ChangeDetectionStrategy, Component, computed, DestroyRef, inject, input, linkedSignal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { WindowEvents } from '@account/host/window-events.service';
import { LoggerService } from '@core/logging/logger.service';
import { isTombstone, isUploadUnfinished, type RelayJson } from '@core/records';
import { OutgoingMessages } from '@relay/outgoing/outgoing-messages';
import { OneLine } from '@ui/one-line';
import { Toasts } from '@ui/overlays';
import { ChatThreadState } from '../../core';

/** The title above a thread's root. Its author writes it in place; it is saved when the field is left. */
@Component({
  selector: 'app-thread-title',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [DatePipe, OneLine],
  styles: `
    :host {
      display: block;
    }
    .note-title {
      display: block;
      width: 100%;
      margin: 0;
      padding: var(--vm-2) var(--vm-3);
      border: 0;
      border-radius: var(--vm-r-sm);
      font: var(--vm-type-title);
      color: var(--vm-text);
      background: none;
      overflow-wrap: anywhere;
    }
    textarea {
      field-sizing: content;
      resize: none;
    }
    textarea.note-title:hover {
      background: var(--vm-hover);
    }
    textarea.note-title:focus {
      outline: none;
      background: var(--vm-surface);
      box-shadow: var(--vm-focus-inset);
    }
    textarea::placeholder {
      color: var(--vm-text-3);
    }
    time {
      padding-inline: var(--vm-3);
      font: var(--vm-type-caption);
      color: var(--vm-text-2);
    }
    :host-context(.has-wallpaper) {
      border-radius: var(--vm-r-md);
      background: var(--vm-veil);
    }
  `,
  template: `
    @if (isEditable()) {
      <textarea
        appOneLine
        class="note-title"
        dir="auto"
        placeholder="Add title"
        aria-label="Thread title"
        [value]="typed() ?? title()"
        (typed)="typed.set($event)"
        (blur)="onThreadTitleChanged()"
      ></textarea>
    } @else if (title()) {
      <h2 class="note-title" dir="auto">{{ title() }}</h2>
      <time>{{ createdAt() | date: 'MMM d, y, h:mm a' }}</time>
    }
  `,
})
export class ThreadTitle {
  readonly root = input.required<RelayJson>();

  private readonly state = inject(ChatThreadState);
  private readonly outgoing = inject(OutgoingMessages);
  private readonly toasts = inject(Toasts);
  private readonly loggerService = inject(LoggerService);

  private readonly conversation = this.state.currentSelectedConversation();
  private titleUnderWay: string | null = null;

  protected readonly title = computed(() => this.root().rootThreadTitle?.trim() ?? '');
  protected readonly createdAt = computed(() => new Date(this.root().createAt).getTime());
  protected readonly isEditable = computed(() => {
    const root = this.root();
    return this.state.isOwn(root) && !isTombstone(root) && !isUploadUnfinished(root) && !this.state.facts().isCutOff;
  });
  /** What the person has written and the store doesn't hold yet. It goes with the right to write it. */
  protected readonly typed = linkedSignal<boolean, string | null>({ source: this.isEditable, computation: () => null });

  constructor() {
    // A field that goes with its window, or with the program, is never told that it was left.
    inject(DestroyRef).onDestroy(() => void this.onThreadTitleChanged());
    inject(WindowEvents)
      .appClosedCall.pipe(takeUntilDestroyed())
      .subscribe(() => void this.onThreadTitleChanged());
  }

  /** A title that can't be stored stays in the field. */
  protected async onThreadTitleChanged(): Promise<void> {
    const typed = this.typed();
    if (typed === null || typed === this.titleUnderWay) return;
    this.titleUnderWay = typed;
    try {
      if (typed.trim() !== this.title()) await this.outgoing.editThreadTitle(this.conversation, this.root(), typed.trim());
      if (this.typed() === typed) this.typed.set(null);
    } catch (error) {
      this.loggerService.error(`ChatThread: the title of ${this.root().messageId} was not saved`, error);
      this.toasts.presentToast('Could not save the title');
    }
    this.titleUnderWay = null;
  }
}
