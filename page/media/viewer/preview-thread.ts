import {
  afterRenderEffect,
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  input,
  model,
  signal,
  untracked,
  viewChild,
  ViewContainerRef,
} from '@angular/core';
import type { RelayJson } from '@core/records';
import type { ThreadOpenRequest } from '@core/state/thread-views';
import { Tooltip } from '@ui/tooltip';
import type { ThreadPanel, ThreadPanelView } from './thread-panel';

/** The thread of the message that the viewer shows. It is made when first shown, and stays as it is while hidden. */
@Component({
  selector: 'app-preview-thread',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Tooltip],
  host: { '[hidden]': '!threadSidebarVisible()', '[style.--dragged-width.px]': 'threadSidebarWidthPx()' },
  styleUrl: './preview-thread.css',
  template: `
    <div
      class="resize-handle"
      aria-hidden="true"
      [class.is-active]="drag()"
      (pointerdown)="onThreadSidebarResizePointerDown($event)"
      (pointermove)="resize($event)"
      (lostpointercapture)="drag.set(null)"
    ></div>
    @if (shouldShowThreadContextBanner()) {
      <div class="banner">
        <span class="vm-cut" [appTooltip]="bannerText">{{ bannerText }}</span>
        <button type="button" class="vm-button vm-button--outlined" (click)="returnToMediaThread()">Back to media thread</button>
      </div>
    }
    <div class="thread"><ng-container #threadViewOutlet /></div>
  `,
})
export class PreviewThread {
  readonly threadPanel = input.required<ThreadPanel>();
  readonly message = input.required<RelayJson>();
  readonly threadSidebarVisible = model.required<boolean>();

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly outlet = viewChild.required('threadViewOutlet', { read: ViewContainerRef });

  private readonly mediaRootThreadId = computed(() => this.message().messageId);
  private readonly threadSidebarRootThreadId = signal<string | null>(null);
  private view: ThreadPanelView | null = null;

  protected readonly bannerText = 'Viewing a different thread than this media.';
  protected readonly shouldShowThreadContextBanner = computed(
    () => (this.threadSidebarRootThreadId() ?? this.mediaRootThreadId()) !== this.mediaRootThreadId(),
  );
  /** The style sheet holds it within its limits. */
  protected readonly threadSidebarWidthPx = signal<number | null>(null);
  protected readonly drag = signal<{ startX: number; startWidth: number } | null>(null);

  constructor() {
    effect(() => {
      this.mediaRootThreadId();
      untracked(() => this.destroyThreadSidebar());
    });
    afterRenderEffect(() => {
      this.mediaRootThreadId();
      if (this.threadSidebarVisible()) untracked(() => this.ensureThreadSidebarAttached());
    });
  }

  protected returnToMediaThread(): void {
    this.show({ root: this.message() });
  }

  protected onThreadSidebarResizePointerDown(event: PointerEvent): void {
    if (event.button !== 0) return;
    event.preventDefault();
    (event.target as Element).setPointerCapture(event.pointerId);
    this.drag.set({ startX: event.clientX, startWidth: this.element.offsetWidth });
  }

  protected resize({ clientX }: PointerEvent): void {
    const drag = this.drag();
    if (drag) this.threadSidebarWidthPx.set(Math.round(drag.startWidth + drag.startX - clientX));
  }

  private ensureThreadSidebarAttached(): void {
    if (this.view) return this.view.focus();
    this.view = this.threadPanel().attach(this.outlet(), 'modal', { root: this.message() });
    this.view?.host.updateUiInfoOnMessageRepliesClick.subscribe((request) => this.show(request));
    this.view?.host.updateUiInfoOnThirdColClose.subscribe(() => {
      this.threadSidebarVisible.set(false);
      this.destroyThreadSidebar();
    });
  }

  private show(request: ThreadOpenRequest): void {
    if (this.view?.show(request)) this.threadSidebarRootThreadId.set(request.root.messageId);
  }

  private destroyThreadSidebar(): void {
    this.view?.destroy();
    this.view = null;
    this.threadSidebarRootThreadId.set(null);
  }
}
