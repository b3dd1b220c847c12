import { type ComponentRef, inject, Injectable, Injector, type ViewContainerRef } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import type { RelayJson } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { MessageJumps } from '@core/state/message-jumps';
import type { ThreadOpenRequest } from '@core/state/thread-views';
import type { ThreadPanel } from '@media';
import type { ThreadShell } from '../core';
import { ThreadViewHostComponent } from './thread-view-host.component';

/** Makes the view of a thread in any container. It ends with that container, or through its handle. */
@Injectable({ providedIn: 'root' })
export class ThreadViewFacadeService implements ThreadPanel {
  private readonly injector = inject(Injector);
  private readonly conversations = inject(ConversationListModel);
  private readonly dataShareService = inject(DataShareService);
  private readonly jumps = inject(MessageJumps);

  /** Null for a thread whose conversation this device doesn't know. */
  attach(container: ViewContainerRef, shell: ThreadShell, request: ThreadOpenRequest): ThreadViewHandle | null {
    if (!this.conversations.getConversationById(request.root.conversationRefId)) return null;
    // Not the container's injector: the view may outlive its first container.
    const view = container.createComponent(ThreadViewHostComponent, { injector: this.injector });
    view.setInput('shell', shell);
    const handle = new ThreadViewHandle(view, container, this.conversations, this.dataShareService, this.jumps);
    handle.show(request);
    return handle;
  }
}

/** A living thread view. */
export class ThreadViewHandle {
  private shownRoot?: RelayJson;

  constructor(
    private readonly view: ComponentRef<ThreadViewHostComponent>,
    private container: ViewContainerRef,
    private readonly conversations: ConversationListModel,
    private readonly dataShareService: DataShareService,
    private readonly jumps: MessageJumps,
  ) {}

  /** For its outputs. */
  get host(): ThreadViewHostComponent {
    return this.view.instance;
  }

  /** Turns to another thread, or jumps within its own. False, and nothing changes, for an unknown conversation. */
  show({ root, jumpTo }: ThreadOpenRequest): boolean {
    const conversation = this.conversations.getConversationById(root.conversationRefId);
    if (!conversation) return false;
    // The view follows its root's changes by itself; the request's copy may be older.
    if (root.messageId !== this.shownRoot?.messageId) {
      this.shownRoot = root;
      this.view.setInput('conversation', conversation);
      this.view.setInput('root', root);
    }
    this.jumps.showInThread(root, jumpTo?.messageId, this.host.shell() === 'modal');
    return true;
  }

  /** Gives the keyboard to the thread's editor. */
  focus(): void {
    const conversationId = this.shownRoot?.messageId ?? '';
    this.dataShareService.chatThreadComposerFocusRequest$.next({ conversationId, reason: 'thread-host' });
  }

  /** The same view goes on in another container, with its messages, its text and its scroll places. */
  moveTo(container: ViewContainerRef, shell: ThreadShell): void {
    const element = this.view.location.nativeElement as HTMLElement;
    // An element that leaves the document forgets how far it was scrolled.
    const places = [...element.querySelectorAll('*')]
      .filter(({ scrollTop, scrollLeft }) => scrollTop || scrollLeft)
      .map((area) => ({ area, top: area.scrollTop, left: area.scrollLeft }));
    this.container.detach(this.container.indexOf(this.view.hostView));
    container.insert(this.view.hostView);
    this.container = container;
    this.view.setInput('shell', shell);
    for (const { area, top, left } of places) area.scrollTo({ top, left, behavior: 'instant' });
  }

  destroy(): void {
    this.view.destroy();
  }
}
