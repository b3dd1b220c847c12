import { inject, Injectable, signal } from '@angular/core';
import { ComposerState } from '../../composer';
import { ChatThreadState, ColumnScroll, MessagePaging } from '../../core';
import { canPinHead, shouldCollapseHero, type ThreadMeasures } from './thread-measures';
import { ThreadReplies } from './thread-replies';

/** The elements whose heights decide the layout. */
export type ThreadElements = Record<keyof ThreadMeasures, HTMLElement>;

/**
 * Gives a long thread's room to its replies: the root folds into a summary, and stays in view with the attachments. It
 * never unfolds by itself, and one that the person has opened or is working in is left alone.
 */
@Injectable()
export class ThreadLayout {
  private readonly state = inject(ChatThreadState);
  private readonly scroll = inject(ColumnScroll);
  private readonly paging = inject(MessagePaging);
  private readonly composer = inject(ComposerState);
  private readonly replies = inject(ThreadReplies);

  private elements?: ThreadElements;
  private heroManualOverrideActive = false;

  readonly threadHeroCollapsed = signal(false);
  /** How much of the scrolling area the head covers. */
  readonly pinnedHeaderStackHeight = signal(0);

  reset(): void {
    this.heroManualOverrideActive = false;
    this.threadHeroCollapsed.set(false);
    this.pin(0);
  }

  /** The result lets go of them. */
  attach(elements: ThreadElements): () => void {
    const sizes = new ResizeObserver(() => this.evaluateViewportOverflow());
    for (const element of Object.values(elements)) sizes.observe(element);
    this.elements = elements;
    return () => {
      sizes.disconnect();
      this.elements = undefined;
    };
  }

  /** Shows the root whole, from its top, and keeps it so for as long as this thread is open. */
  async showHero(): Promise<void> {
    const wasAside = this.threadHeroCollapsed() || this.state.shouldApplyPinnedThreadLayout();
    this.heroManualOverrideActive = true;
    this.threadHeroCollapsed.set(false);
    this.pin(0);
    if (!wasAside) return;
    const isCurrent = this.state.sameSwitch();
    // An older page that is still being drawn would push the root out again.
    await Promise.all([this.paging.idle(), this.scroll.rendered()]);
    if (isCurrent()) this.scroll.scrollToTop();
  }

  /** Brings root and attachments on screen as they are; a pinned head is there already. */
  revealHead(): void {
    if (!this.state.shouldApplyPinnedThreadLayout()) this.scroll.scrollToTop();
  }

  /** Settles once the messages loaded so far are drawn, and root and head have taken the form that follows from them. */
  async waitForThreadLayoutStability(): Promise<void> {
    do await this.scroll.rendered();
    while (this.evaluateViewportOverflow());
  }

  /** True when the root has folded, which changes the measures. */
  private evaluateViewportOverflow(): boolean {
    const measures = this.measure();
    if (!measures) return false;
    const mayChange = this.replies.hasThreadContent() && !this.heroManualOverrideActive;
    const isInUse = !!this.composer.replyWindowData() || !!this.elements?.hero.matches(':focus-within');
    const collapses = mayChange && !isInUse && !this.threadHeroCollapsed() && shouldCollapseHero(measures);
    if (collapses) this.threadHeroCollapsed.set(true);
    else this.pin(mayChange && canPinHead(measures) ? measures.head : 0);
    return collapses;
  }

  private pin(height: number): void {
    this.pinnedHeaderStackHeight.set(height);
    this.state.shouldApplyPinnedThreadLayout.set(height > 0);
  }

  /** Null while the view is not laid out. */
  private measure(): ThreadMeasures | null {
    if (!this.elements?.viewport.clientHeight) return null;
    const { viewport, content, head, hero } = this.elements;
    return { viewport: viewport.clientHeight, content: content.offsetHeight, head: head.offsetHeight, hero: hero.offsetHeight };
  }
}
