/** None where a picture only shows the text beside it, as spreadsheets and word processors put it on the clipboard. */
export function pastedFiles(clipboard: DataTransfer | null): readonly File[] {
  const holdsText = !!clipboard?.getData('text/html') && !!clipboard.getData('text/plain').trim();
  return holdsText ? [] : [...(clipboard?.files ?? [])];
}
