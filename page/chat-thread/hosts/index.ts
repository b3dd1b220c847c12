/** The places where a thread is shown outside the page's own templates. */
export { ThreadDockOutletDirective } from './thread-dock-outlet.directive';
export { ThreadViewFacadeService, ThreadViewHandle } from './thread-view-facade.service';
export { ThreadViewFloatShellService } from './thread-view-float-shell.service';
