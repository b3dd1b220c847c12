import { Directive, ElementRef, inject, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { GivenFiles } from '@ui/editor/given-files';
import { fromEvent } from 'rxjs';
import { ComposerAttachments } from '../composer-attachments';
import { ComposerEditor } from '../composer-editor';

/** Files that are dropped on a column or pasted in it go into its composer, and never reach the editor. */
@Directive({
  selector: '[appFileDropZone]',
  host: {
    '[attr.data-file-drop-zone]': 'attachments.canAcceptComposerFileDrops() || null',
    '[class.is-file-over]': 'isFileOver()',
  },
})
export class FileDropZone {
  protected readonly attachments = inject(ComposerAttachments);
  private readonly editor = inject(ComposerEditor);
  private readonly givenFiles = inject(GivenFiles);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  protected readonly isFileOver = signal(false);

  constructor() {
    this.listen('dragover', (event) => this.onDragOver(event));
    this.listen('dragleave', ({ relatedTarget }) =>
      this.isFileOver.set(this.isFileOver() && this.element.contains(relatedTarget as Node | null)),
    );
    this.listen('drop', (event) => this.take(event));
    this.listen('paste', (event) => this.take(event));
  }

  private listen<Type extends keyof HTMLElementEventMap>(type: Type, handle: (event: HTMLElementEventMap[Type]) => void): void {
    fromEvent<HTMLElementEventMap[Type]>(this.element, type, { capture: true }).pipe(takeUntilDestroyed()).subscribe(handle);
  }

  private onDragOver(event: DragEvent): void {
    if (!event.dataTransfer?.types.includes('Files')) return;
    event.stopPropagation();
    this.isFileOver.set(this.attachments.canAcceptComposerFileDrops());
  }

  private take(event: DragEvent | ClipboardEvent): void {
    this.isFileOver.set(false);
    // The words that follow go with the files.
    this.editor.enableColumn();
    this.attachments.attachFilesToComposer(this.givenFiles.take(event));
  }
}
