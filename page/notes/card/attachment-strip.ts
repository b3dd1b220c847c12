import { ChangeDetectionStrategy, Component, computed, type ElementRef, input, viewChild } from '@angular/core';
import type { RelayJson } from '@core/records';
import { elementWidth } from '@ui/element-width';
import { AttachmentCard } from './attachment-card';
import { compareAttachmentsDesc, visibleAttachmentCount } from './attachment-rules';

/** Attached messages as cards, the newest first, on at most two lines. The last place counts those left out. */
@Component({
  selector: 'app-attachment-strip',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [AttachmentCard],
  styles: `
    :host {
      display: block;
      margin-top: var(--vm-4);
      padding: var(--vm-4);
      border-radius: var(--vm-r-md);
      background: var(--inset, var(--vm-surface-2));
    }
    .row {
      display: flex;
      flex-wrap: wrap;
      gap: var(--note-attachment-card-gap);
    }
    .row > * {
      flex: none;
      width: var(--note-attachment-card-width);
      height: 92px;
      border-radius: var(--vm-r-sm);
      color: var(--vm-text);
      background: var(--vm-surface);
      box-shadow: var(--vm-shadow-1);
    }
    .more {
      display: grid;
      place-content: center;
      text-align: center;
      font: var(--vm-type-title);
    }
    small {
      font: var(--vm-type-caption);
      letter-spacing: 0.05em;
      text-transform: uppercase;
      color: var(--vm-text-3);
    }
  `,
  template: `
    <div #row class="row" role="list" aria-label="Attachments">
      @for (attachment of visibleAttachments(); track attachment.messageId) {
        <app-attachment-card role="listitem" [attachment]="attachment" />
      }
      @if (attachments().length - visibleAttachments().length; as hidden) {
        <div class="more" role="listitem">+{{ hidden }} <small>more</small></div>
      }
    </div>
  `,
})
export class AttachmentStrip {
  readonly attachments = input.required<readonly RelayJson[]>();

  private readonly row = viewChild<ElementRef<HTMLElement>>('row');
  private readonly width = elementWidth(this.row);
  private readonly sortedAttachments = computed(() => this.attachments().toSorted(compareAttachmentsDesc));
  protected readonly visibleAttachments = computed(() =>
    this.sortedAttachments().slice(0, visibleAttachmentCount(this.attachments().length, this.width())),
  );
}
