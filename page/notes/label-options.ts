import { inject, type Signal } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { MessageContentType } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { catchError, debounceTime, EMPTY, filter, from, map, mergeWith, type Observable, startWith, switchMap } from 'rxjs';

/** A note's label rows are written after the note itself. */
const LABELS_WRITTEN_MS = 2000;

/** The labels in use in a conversation, or in all, each once. They are read again after a note's change and on `reload$`. */
export function labelOptionsOf(conversationId: Signal<string | undefined>, reload$: Observable<void> = EMPTY): Signal<string[]> {
  const { conversationLabelTable: labels, messageTable } = inject(DbOperationService);
  const read = (id?: string) => from(id ? labels.getConversationLabelListByConvoId(id) : labels.getAllConversationLabels());
  const follow = (id?: string) =>
    messageTable.onMessageDbChanges().pipe(
      filter(
        ({ contentType, conversationRefId }) => contentType === MessageContentType.note && (!id || conversationRefId === id),
      ),
      debounceTime(LABELS_WRITTEN_MS),
      mergeWith(reload$),
      startWith(null),
      switchMap(() => read(id).pipe(catchError(() => EMPTY))),
    );
  const options$ = toObservable(conversationId).pipe(
    switchMap((id) => follow(id)),
    map((rows) => [...new Set(rows.map(({ label }) => label))]),
  );
  return toSignal(options$, { initialValue: [] });
}
