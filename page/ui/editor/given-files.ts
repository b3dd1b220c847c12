import { inject, Injectable } from '@angular/core';
import { Alerts } from '../overlays';

/** Files that are dropped on a view or pasted into it. */
@Injectable({ providedIn: 'root' })
export class GivenFiles {
  private readonly alerts = inject(Alerts);

  /** Keeps an event that brings files from everybody else, and gives them. A folder comes like a file, but can't be read. */
  take(event: DragEvent | ClipboardEvent): File[] {
    const given = event instanceof ClipboardEvent ? pastedItems(event.clipboardData) : fileItems(event.dataTransfer);
    if (given.length === 0) return [];
    event.preventDefault();
    event.stopPropagation();
    const files = given.filter((item) => !item.webkitGetAsEntry()?.isDirectory);
    if (files.length < given.length) {
      void this.alerts.present({ header: 'Folder', message: 'A folder cannot be sent. Choose the files in it.' });
    }
    return files.flatMap((item) => item.getAsFile() ?? []);
  }
}

/** None where a picture only shows the text beside it, as spreadsheets and word processors put it on the clipboard. */
function pastedItems(clipboard: DataTransfer | null): DataTransferItem[] {
  const holdsText = !!clipboard?.getData('text/html') && !!clipboard.getData('text/plain').trim();
  return holdsText ? [] : fileItems(clipboard);
}

function fileItems(transfer: DataTransfer | null): DataTransferItem[] {
  return [...(transfer?.items ?? [])].filter(({ kind }) => kind === 'file');
}
