import { ChangeDetectionStrategy, Component, effect, ElementRef, inject, viewChild } from '@angular/core';
import { prefersReducedMotion } from '@ui/reduced-motion';
import { ChatThreadState, ColumnScroll } from '../../core';
import { MessageScroller } from '../../render';
import { AttachmentRail } from '../rail/attachment-rail';
import { RepliesHeading } from './replies-heading';
import { ThreadHero } from './thread-hero';
import { ThreadLayout } from './thread-layout';
import { ThreadReplies } from './thread-replies';
import { ThreadRepliesList } from './thread-replies-list';

const SWAP_MS = 240;

/** A thread in place of a column's list: its root, its attachments and its replies, in one scrolling area. */
@Component({
  selector: 'app-thread-view',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [AttachmentRail, RepliesHeading, ThreadHero, ThreadRepliesList],
  hostDirectives: [MessageScroller],
  host: {
    '[class.thread-viewport--overflow]': 'state.shouldApplyPinnedThreadLayout()',
    '[style.--thread-pinned-stack-height.px]': 'layout.pinnedHeaderStackHeight()',
  },
  styleUrl: './thread-view.css',
  template: `
    <div #content class="chat-wrapper-thread">
      <div #head class="thread-header">
        <div class="chat">
          <div #hero>
            <!-- Each root gets a view of its own, so that nothing typed into one is carried over to the next. -->
            @for (rootId of [state.getCurrentThreadRootId()]; track rootId) {
              <app-thread-hero />
            }
          </div>
          @if (replies.shouldDisplayThreadAttachmentsSection()) {
            <app-attachment-rail />
          }
          <app-replies-heading />
        </div>
      </div>
      <app-thread-replies class="chat" />
    </div>
  `,
})
export class ThreadView {
  protected readonly state = inject(ChatThreadState);
  protected readonly layout = inject(ThreadLayout);
  protected readonly replies = inject(ThreadReplies);

  private readonly content = viewChild.required<ElementRef<HTMLElement>>('content');
  private readonly head = viewChild.required<ElementRef<HTMLElement>>('head');
  private readonly hero = viewChild.required<ElementRef<HTMLElement>>('hero');

  constructor() {
    const [scroll, { element: viewport }] = [inject(ColumnScroll), inject(MessageScroller)];
    effect((onCleanup) => {
      const [content, head, hero] = [this.content(), this.head(), this.hero()].map(({ nativeElement }) => nativeElement);
      onCleanup(scroll.attach(viewport, content, head));
      onCleanup(this.layout.attach({ viewport, content, head, hero }));
    });

    let isFirstRoot = true;
    effect(() => {
      if (this.state.getCurrentThreadRootId() && !isFirstRoot && !prefersReducedMotion())
        viewport.animate({ opacity: [0, 1] }, SWAP_MS);
      isFirstRoot = false;
    });
  }
}
