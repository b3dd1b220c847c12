import { ChangeDetectionStrategy, Component, ElementRef, inject, linkedSignal } from '@angular/core';
import type { RelayJson } from '@core/records';
import { ChatThreadState } from '../../core';
import { MessageListRow, NoteHero } from '../../render';
import { HeroSummary } from './hero-summary';
import { ThreadLayout } from './thread-layout';
import { ThreadTitle } from './thread-title';

/** A thread's root: whole, or folded into a summary. Of a root that is not stored here there is only the summary. */
@Component({
  selector: 'app-thread-hero',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [HeroSummary, MessageListRow, NoteHero, ThreadTitle],
  host: { 'data-thread-section': 'hero', tabindex: '-1' },
  styles: `
    :host,
    :host(:focus-visible) {
      display: flow-root;
      outline: none;
      box-shadow: none;
    }
  `,
  template: `
    @if (!root().from && !state.initialMsgLoadCompleted()) {
      <!-- Nothing is known yet but what a reply says of it. -->
    } @else if (layout.threadHeroCollapsed() || !root().from) {
      <app-hero-summary [root]="root()" (pressed)="expand()" />
    } @else if (state.isHeroNoteVariant()) {
      <app-message-list-row [row]="root"><app-note-hero [root]="root()" (focusin)="layout.showHero()" /></app-message-list-row>
    } @else {
      <app-thread-title [root]="root()" (focusin)="layout.showHero()" />
      <app-message-list-row [row]="root" />
    }
  `,
})
export class ThreadHero {
  protected readonly state = inject(ChatThreadState);
  protected readonly layout = inject(ThreadLayout);
  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  private readonly rootId = this.state.getCurrentThreadRootId();
  /** Keeps its root when the column moves on, for the views that save something as they go. */
  protected readonly root = linkedSignal<RelayJson | null, RelayJson>({
    source: this.state.currentThreadRootMessage,
    computation: (root, before) => (before && root?.messageId !== this.rootId ? before.value : root!),
  });

  /** The summary goes; a keyboard that was on it must not be lost with it. */
  protected expand(): void {
    const hadFocus = this.host.matches(':focus-within');
    void this.layout.showHero();
    if (hadFocus) this.host.focus({ preventScroll: true });
  }
}
