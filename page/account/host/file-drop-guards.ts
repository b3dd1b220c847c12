import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { fromEvent, merge } from 'rxjs';

/**
 * Keeps a dropped file from replacing the page, and shows where files are taken: inside `data-file-drop-zone="true"`.
 * The guards run before the zones' own handlers, and end with the view under construction.
 */
export function attachGlobalFileDropGuards(): void {
  const eventsOf = (type: string) => fromEvent<DragEvent>(document, type, { capture: true });
  merge(eventsOf('dragover'), eventsOf('dragleave'), eventsOf('drop'))
    .pipe(takeUntilDestroyed())
    .subscribe((event) => {
      const { type, target, relatedTarget, dataTransfer } = event;
      const carriesFiles = !!dataTransfer?.types.includes('Files');
      // The veil over a column that is not in use lets them through.
      document.body.classList.toggle('file-drag-active', carriesFiles && (type === 'dragover' || !!relatedTarget));
      if (type === 'dragover' || carriesFiles) event.preventDefault();
      if (!dataTransfer || !carriesFiles) return;
      const isInZone = target instanceof Element && !!target.closest('[data-file-drop-zone="true"]');
      dataTransfer.dropEffect = isInZone ? 'copy' : 'none';
    });
}
