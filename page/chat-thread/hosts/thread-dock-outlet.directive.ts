import { afterNextRender, Directive, inject, input, output, ViewContainerRef } from '@angular/core';
import { ThreadViewFloatShellService } from './thread-view-float-shell.service';

/** The place in a column that takes over the floating view of a thread, as soon as it is laid out. */
@Directive({ selector: '[threadDockOutlet]' })
export class ThreadDockOutletDirective {
  readonly dockThreadId = input.required<string>();
  /** The thread floated no longer, so that the place stays empty. */
  readonly dockFailed = output<void>();

  constructor() {
    const [container, floatShell] = [inject(ViewContainerRef), inject(ThreadViewFloatShellService)];
    afterNextRender(() => {
      if (!floatShell.dockTo(container, this.dockThreadId())) this.dockFailed.emit();
    });
  }
}
