import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { FileTile, MediaViewer } from '@media';
import { ComposerAttachments } from '../composer-attachments';
import { ComposerState } from '../composer-state';

/** The strip of the files that will be sent. */
@Component({
  selector: 'app-composer-files',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [FileTile],
  styles: `
    .vm-option {
      margin: 10px 14px 0;
      font: var(--vm-type-small);
      user-select: none;
    }
    .tiles {
      display: flex;
      gap: 10px;
      padding: 12px 14px var(--vm-2);
      overflow-x: auto;
    }
  `,
  template: `
    @if (attachments.shouldShowComposerActualSizeToggle()) {
      <label class="vm-option">
        <input
          type="checkbox"
          [checked]="composer.composerActualSizeAll()"
          (change)="attachments.toggleComposerActualSizeAll()"
        />
        Actual size
      </label>
    }
    <div class="tiles vm-scroll" role="group" aria-label="Attachments">
      @if (composer.keptAttachment(); as message) {
        <app-file-tile
          [file]="message"
          (opened)="viewer.openMessage(message)"
          (removed)="attachments.clearComposerAttachments()"
        />
      }
      @for (file of composer.draftFiles(); track file) {
        <app-file-tile
          [file]="file"
          (opened)="viewer.openChosenFile(file)"
          (removed)="attachments.removeComposerAttachment($index)"
        />
      }
    </div>
  `,
})
export class ComposerFiles {
  protected readonly composer = inject(ComposerState);
  protected readonly attachments = inject(ComposerAttachments);
  protected readonly viewer = inject(MediaViewer);
}
